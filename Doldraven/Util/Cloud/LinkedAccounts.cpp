#include "Doldraven/Util/Cloud/LinkedAccounts.h"

#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include <QJsonArray>
#include <QNetworkReply>

using Query = CloudApi::Query;

PlatformNames platformNames(CDN_TYPE platform)
{
    static const QMap<int, PlatformNames> names = {{CDN_FACEBOOK, {"qvx_facebook_login", "FACEBOOK"}},
                                                   {CDN_TWITCH, {"qvx_twitch_login", "TWITCH"}},
                                                   {CDN_YOUTUBE, {"qvx_youtube_login", "GOOGLE"}},
                                                   {CDN_SOOP, {"qvx_soop_login", "SOOP"}},
                                                   {CDN_KICK, {"qvx_kick_login", "KICK"}}};
    return names.value(platform);
}

QString textOf(const QJsonValue& value)
{
    return value.toVariant().toString();
}

namespace {

struct Tokens {
    QString access;
    QString refresh;
    int expiry = 0;
};

Tokens tokensOf(const QString& targetId)
{
    Tokens tokens;
    GlobalSettingController::getInstance()->getStreamProfileInfo2TokenAndExpireOn(
        targetId, tokens.access, tokens.refresh, tokens.expiry);
    return tokens;
}

CloudResult storeRenewal(const QString& targetId, const Tokens& old, const CloudApi::Reply& reply)
{
    // The target may have been deleted or linked again meanwhile.
    if (const QString stored = tokensOf(targetId).access; stored != old.access)
        return {stored.isEmpty() ? CloudResult::SessionEnded : CloudResult::PlatformLinked};
    const QString access = reply.body["access_token"].toString();
    const QString refresh = reply.body["refresh_token"].toString();
    // After any other failure, the next attempt can succeed.
    if (reply.status == 400 || reply.status == 401) return {CloudResult::LinkExpired, reply.error};
    if (access.isEmpty() || refresh.isEmpty()) return reply.failure();
    const bool stored = GlobalSettingController::getInstance()->setStreamProfileInfo2TokenAndExpireOn(
        targetId, access, refresh, unsigned(old.expiry));
    return {stored ? CloudResult::PlatformLinked : CloudResult::TokenNotStored};
}

} // namespace

void LinkedAccounts::link(CDN_TYPE platform, const QString& targetId, QObject* context, const Done& done)
{
    const auto finish = [this, done](const CloudResult& result) {
        m_link.release()->deleteLater();
        done(result);
    };
    m_link = std::make_unique<AccountLink>(m_api, *this, platform, targetId, context, finish);
}

void LinkedAccounts::sendFor(const QString& targetId, CloudApi::Request request, const Handler& handler,
                             bool mayRenew)
{
    request.token = tokensOf(targetId).access;
    m_api.send(this, request, [=, this](const CloudApi::Reply& reply) {
        if (reply.error != QNetworkReply::AuthenticationRequiredError)
            return handler(reply.body, reply.failure());
        if (!mayRenew) return handler({}, {CloudResult::LinkExpired, reply.error});
        const auto repeat = [=, this](const CloudResult& renewal) {
            if (renewal.code != CloudResult::PlatformLinked) return handler({}, renewal);
            sendFor(targetId, request, handler, false);
        };
        const bool renewedMeanwhile = tokensOf(targetId).access != request.token;
        renewedMeanwhile ? repeat({CloudResult::PlatformLinked}) : renewToken(targetId, repeat);
    });
}

void LinkedAccounts::readFacebookPages(QObject* context, const QString& token, const QString& accountId,
                                       const Done& done)
{
    m_api.send(context, {.query = Query::FacebookPages, .token = token, .pathArgument = accountId},
               [this, done](const CloudApi::Reply& reply) { done(storePages(reply.body, reply.failure())); });
}

void LinkedAccounts::readFacebookPages(const QString& targetId, const Done& done)
{
    QString accountId, unused;
    GlobalSettingController::getInstance()->getStreamProfileInfo2AccoutIdAndName(targetId, accountId, unused,
                                                                                 unused);
    sendFor(targetId, {.query = Query::FacebookPages, .pathArgument = accountId},
            [this, done](const QJsonObject& reply, const CloudResult& failure) {
                done(storePages(reply, failure));
            });
}

CloudResult LinkedAccounts::storePages(const QJsonObject& reply, const CloudResult& failure)
{
    m_pages = {{.name = "Personal", .id = "-1"}};
    if (failure.code != CloudResult::ServerError) return failure;
    if (!reply["pages"].isArray()) return {CloudResult::NoFacebookPages, CloudResult::NoFacebookPages};
    for (const QJsonValue& page : reply["pages"].toArray())
        if (const QString id = textOf(page["id"]); !id.isEmpty())
            m_pages.append({page["name"].toString(), id, FbPageInfo::Page});
    return {CloudResult::PlatformLinked, CloudResult::PlatformLinked};
}

void LinkedAccounts::fetchAddress(const StreamAddressRequest& request, const AddressDone& done)
{
    QMap<QString, QString> fields = {{"account_id", request.accountId},    {"resolution", request.resolution},
                                     {"frame_rate", request.frameRate},    {"title", request.title},
                                     {"description", request.description}, {"privacy", request.privacy}};
    if (!request.pageId.isEmpty()) fields["page_id"] = request.pageId;
    const QString provider = platformNames(request.platform).provider;
    sendFor(request.targetId, {.query = Query::StreamAddress, .fields = fields},
            [provider, done](const QJsonObject& reply, const CloudResult& failure) {
                for (const QJsonValue& stream : reply["streams"].toArray())
                    if (stream["provider"] == provider)
                        return done({stream["rtmp_url"].toString(), stream["stream_key"].toString()});
                done({.failure = failure});
            });
}

void LinkedAccounts::fetchSoopAddress(const StreamAddressRequest& request, const AddressDone& done)
{
    // SOOP takes the token as a field, and no authorisation.
    m_api.send(this,
               {.query = Query::SoopStreamAddress,
                .fields = {{"access_token", request.token}, {"platform_type", "Quorvane"}}},
               [done](const CloudApi::Reply& reply) {
                   const QJsonValue data = reply.body["data"];
                   const bool refused = reply.error == QNetworkReply::AuthenticationRequiredError;
                   done({data["rtmp"].toString(), data["key"].toString(),
                         refused ? CloudResult{CloudResult::LinkExpired, reply.error} : reply.failure()});
               });
}

void LinkedAccounts::renewToken(const QString& targetId, const Done& done)
{
    m_renewals[targetId].append(done);
    if (m_renewals[targetId].size() > 1) return;
    const Tokens old = tokensOf(targetId);
    const CloudApi::Request request{
        .query = Query::RenewPlatformToken, .fields = {{"refresh_token", old.refresh}}, .token = old.access};
    m_api.send(this, request, [this, targetId, old](const CloudApi::Reply& reply) {
        const CloudResult result = storeRenewal(targetId, old, reply);
        for (const Done& waiting : m_renewals.take(targetId)) waiting(result);
    });
}
