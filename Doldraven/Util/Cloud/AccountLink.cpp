#include "Doldraven/Util/Cloud/AccountLink.h"

#include "Doldraven/Util/Cloud/LinkedAccounts.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include <QJsonArray>
#include <QTimer>

using Query = CloudApi::Query;

AccountLink::AccountLink(const CloudApi& api, LinkedAccounts& accounts, CDN_TYPE platform,
                         const QString& targetId, QObject* context, Done done)
    : m_api(api), m_accounts(accounts), m_platform(platform), m_targetId(targetId), m_context(context),
      m_done(std::move(done)), m_deadline(CloudApi::browserTimeout)
{
    send({.query = Query::RequestId}, &AccountLink::onRequestId);
}

void AccountLink::send(const CloudApi::Request& request, Handler handler)
{
    m_api.send(this, request, [this, handler](const CloudApi::Reply& reply) {
        if (m_context)
            (this->*handler)(reply);
        else
            m_done({CloudResult::SessionEnded});
    });
}

void AccountLink::onRequestId(const CloudApi::Reply& reply)
{
    if (reply.error || !reply.sent) return m_done(reply.failure());
    m_requestId = reply.body["request_id"].toString();
    if (m_requestId.isEmpty()) return m_done({CloudResult::NoRequestId, CloudResult::NoRequestId});
    if (const auto failure = m_api.openAuthorizePage(m_requestId, platformNames(m_platform).requestType))
        return m_done(*failure);
    checkRequestId();
}

void AccountLink::checkRequestId()
{
    send({.query = Query::CheckRequestId, .pathArgument = m_requestId}, &AccountLink::onRequestIdChecked);
}

void AccountLink::onRequestIdChecked(const CloudApi::Reply& reply)
{
    // Until the user has agreed in the browser, the service has no tokens.
    if (reply.body.contains("access_token") && reply.body.contains("refresh_token")) {
        m_tokens = reply.body;
        send({.query = Query::PlatformAccounts, .token = m_tokens["access_token"].toString()},
             &AccountLink::onPlatformAccounts);
    } else if (m_deadline.hasExpired()) {
        m_done({CloudResult::LinkTimeout, CloudResult::LinkTimeout});
    } else {
        QTimer::singleShot(CloudApi::browserCheckInterval, this, &AccountLink::checkRequestId);
    }
}

void AccountLink::onPlatformAccounts(const CloudApi::Reply& reply)
{
    const QString provider = platformNames(m_platform).provider;
    for (const QJsonValue& account : reply.body["accounts"].toArray())
        if (m_account.isEmpty() && account["provider"] == provider && !account["id"].isUndefined() &&
            !account["username"].isUndefined())
            m_account = account.toObject();
    if (m_account.isEmpty()) return m_done({CloudResult::NoPlatformAccount, CloudResult::NoPlatformAccount});

    const QString token = m_tokens["access_token"].toString();
    const QString accountId = textOf(m_account["id"]);
    if (m_platform == CDN_SOOP)
        return send({.query = Query::SoopToken, .fields = {{"account_id", accountId}}, .token = token},
                    &AccountLink::onSoopToken);
    if (m_platform != CDN_FACEBOOK) return store();
    m_accounts.readFacebookPages(this, token, accountId, [this](const CloudResult& result) {
        if (result.code == CloudResult::PlatformLinked && m_context)
            store();
        else
            m_done(result);
    });
}

void AccountLink::onSoopToken(const CloudApi::Reply& reply)
{
    m_soopTokens = reply.body;
    if (m_soopTokens["access_token"].toString().isEmpty())
        m_done({CloudResult::NoSoopToken, CloudResult::NoSoopToken});
    else
        store();
}

void AccountLink::store()
{
    auto* settings = GlobalSettingController::getInstance();
    const QString accountId = textOf(m_account["id"]);
    const bool encrypted =
        settings->setStreamProfileInfo2TokenAndExpireOn(m_targetId, m_tokens["access_token"].toString(),
                                                        m_tokens["refresh_token"].toString(),
                                                        unsigned(m_tokens["expires_in"].toInteger())) &&
        settings->setStreamProfileInfo2SoopPlatformToken(m_targetId, m_soopTokens["access_token"].toString(),
                                                         m_soopTokens["refresh_token"].toString());
    if (!encrypted) {
        settings->removeStreamProfileKey(m_targetId);
        return m_done({CloudResult::TokenNotStored});
    }
    settings->setStreamProfileInfo2AccoutIdAndName(m_targetId, accountId, m_account["username"].toString(),
                                                   m_account["email"].toString());
    if (m_platform == CDN_FACEBOOK)
        settings->setStreamProfileInfo2FbPageIdAndName(m_targetId, accountId, "Personal",
                                                       FbPageInfo::Timeline);
    m_done({CloudResult::PlatformLinked, CloudResult::PlatformLinked});
}
