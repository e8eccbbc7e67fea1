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

void LinkedAccounts::link(CDN_TYPE platform, const QString& targetId, QObject* context, const Done& done)
{
    const auto finish = [this, done](const CloudResult& result) {
        m_link.release()->deleteLater();
        done(result);
    };
    m_link = std::make_unique<AccountLink>(m_api, *this, platform, targetId, context, finish);
}

void LinkedAccounts::readFacebookPages(QObject* context, const QString& token, const QString& accountId,
                                       const Done& done)
{
    m_pages = {{.name = "Personal", .id = "-1"}};
    m_api.send(context, {.query = Query::FacebookPages, .token = token, .pathArgument = accountId},
               [this, done](const CloudApi::Reply& reply) {
                   if (!reply.sent) return done(reply.failure());
                   if (reply.error == QNetworkReply::AuthenticationRequiredError)
                       return done({CloudResult::LinkExpired, reply.error});
                   if (!reply.body["pages"].isArray())
                       return done({CloudResult::NoFacebookPages, CloudResult::NoFacebookPages});
                   for (const QJsonValue& page : reply.body["pages"].toArray())
                       if (const QString id = textOf(page["id"]); !id.isEmpty())
                           m_pages.append({page["name"].toString(), id, FbPageInfo::Page});
                   done({CloudResult::PlatformLinked, CloudResult::PlatformLinked});
               });
}

void LinkedAccounts::fetchAddress(bool fromSoop, const StreamAddressRequest& request,
                                  const std::function<void(const StreamAddress&)>& done)
{
    QMap<QString, QString> fields = {{"account_id", request.accountId},    {"resolution", request.resolution},
                                     {"frame_rate", request.frameRate},    {"title", request.title},
                                     {"description", request.description}, {"privacy", request.privacy}};
    if (!request.pageId.isEmpty()) fields["page_id"] = request.pageId;
    // SOOP takes the token as a field, and no authorisation.
    if (fromSoop) fields = {{"access_token", request.token}, {"platform_type", "Quorvane"}};

    const QString provider = platformNames(request.platform).provider;
    m_api.send(this,
               {.query = fromSoop ? Query::SoopStreamAddress : Query::StreamAddress,
                .fields = fields,
                .token = fromSoop ? QString() : request.token},
               [fromSoop, provider, done](const CloudApi::Reply& reply) {
                   if (fromSoop) {
                       const QJsonValue data = reply.body["data"];
                       return done({data["rtmp"].toString(), data["key"].toString(), reply.failure()});
                   }
                   for (const QJsonValue& stream : reply.body["streams"].toArray())
                       if (stream["provider"] == provider)
                           return done({stream["rtmp_url"].toString(), stream["stream_key"].toString()});
                   done({.failure = reply.failure()});
               });
}

void LinkedAccounts::renewToken(const QString& targetId, const std::function<void(bool)>& done)
{
    m_renewals[targetId].append(done);
    if (m_renewals[targetId].size() > 1) return;
    auto* settings = GlobalSettingController::getInstance();
    QString token, refreshToken;
    int expiry = 0;
    settings->getStreamProfileInfo2TokenAndExpireOn(targetId, token, refreshToken, expiry);
    const CloudApi::Request request{
        .query = Query::RenewPlatformToken, .fields = {{"refresh_token", refreshToken}}, .token = token};
    m_api.send(this, request, [this, settings, targetId, token, expiry](const CloudApi::Reply& reply) {
        const QString newToken = reply.body["access_token"].toString();
        const QString newRefreshToken = reply.body["refresh_token"].toString();
        // The target may have been deleted meanwhile.
        QString storedToken, unused;
        int storedExpiry = 0;
        settings->getStreamProfileInfo2TokenAndExpireOn(targetId, storedToken, unused, storedExpiry);
        const bool renewed = !newToken.isEmpty() && !newRefreshToken.isEmpty() && storedToken == token &&
                             settings->setStreamProfileInfo2TokenAndExpireOn(
                                 targetId, newToken, newRefreshToken, unsigned(expiry));
        for (const auto& waiting : m_renewals.take(targetId)) waiting(renewed);
    });
}
