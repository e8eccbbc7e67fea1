#include "Doldraven/Util/Cloud/AccountSession.h"

#include "Doldraven/Util/Cloud/UserAccountController.h"
#include <QDateTime>
#include <QNetworkReply>
#include <QTimer>

using Query = CloudApi::Query;

namespace {

constexpr char EMAIL_LOGIN[] = "Quorvane";

// The stored login type of each browser login.
const QMap<QString, QString>& providers()
{
    static const QMap<QString, QString> names = {
        {"qvx_facebook_login", "Facebook"}, {"qvx_google_login", "Google"}, {"qvx_line_login", "Line"},
        {"qvx_tiktok_login", "Tiktok"},     {"qvx_weixin_login", "Weixin"}, {"qvx_douyin_login", "Douyin"}};
    return names;
}

bool isChinaProvider(const QString& loginType)
{
    return loginType == "Weixin" || loginType == "Douyin";
}

UserAccountController& account()
{
    return *UserAccountController::getInstance();
}

// Whether the service took a position, even if it refused, so that its reply tells more than the error.
bool isAnswer(const CloudApi::Reply& reply)
{
    return reply.sent && (!reply.error || reply.error == QNetworkReply::ProtocolInvalidOperationError);
}

bool hasAll(const QJsonObject& object, const QStringList& keys)
{
    return std::ranges::all_of(keys, [&](const QString& key) { return object.contains(key); });
}

// Whether a reply speaks of an account, be it with or without the tokens of a sign-in.
bool namesAccount(const QJsonObject& body)
{
    return body.contains("account_id") || hasAll(body, {"access_token", "refresh_token", "expires_in",
                                                        "user_id", "email", "token_type", "username"});
}

bool isSignedIn(const QJsonObject& body)
{
    return std::ranges::none_of(QStringList{"access_token", "refresh_token", "email"},
                                [&](const QString& key) { return body[key].toString().isEmpty(); });
}

bool saysNoSuchAccount(const QJsonObject& body)
{
    const QString message = body["data"]["message"].toString();
    return message.contains("您尚未注册本站会员") || message.contains("login_user_not_exist") ||
           (message.contains("The account") && message.contains("trying to use does not exist"));
}

bool saysSuccess(const QJsonObject& body)
{
    return body["status"] == "success" || body["message"] == "success";
}

} // namespace

struct AccountSession::BrowserLogin {
    QString requestId;
    QString requestType;
    Done done;
    QDeadlineTimer deadline{CloudApi::browserTimeout};
};

AccountSession::AccountSession(CloudApi& api, const QMap<QString, QString>& countries, QObject* parent)
    : QObject(parent), m_api(api), m_countries(countries)
{
    m_api.setChinaAccount(isChinaProvider(account().getLoginType()));
}

void AccountSession::send(const CloudApi::Request& request, const Done& done, const Handler& handler)
{
    m_api.send(this, request, [this, session = m_session, done, handler](const CloudApi::Reply& reply) {
        if (session == m_session)
            handler(reply);
        else
            done({CloudResult::SessionEnded});
    });
}

void AccountSession::finish(const CloudResult& result, const Done& done)
{
    if (result.code == CloudResult::SignedIn) account().setLoginState(true);
    if (QList{CloudResult::WrongPassword, CloudResult::NoSuchAccount, CloudResult::ServerError}.contains(
            result.code))
        account().setLoginState(false);
    done(result);
}

void AccountSession::login(const QString& email, const QString& password, const Done& done)
{
    send({.query = Query::Login, .fields = {{"email", email}, {"password", password}}}, done,
         [this, done](const CloudApi::Reply& reply) {
             if (!isAnswer(reply)) return finish(reply.failure(), done);
             if (isSignedIn(reply.body) && namesAccount(reply.body))
                 return enter(reply.body, EMAIL_LOGIN, done);
             if (namesAccount(reply.body)) account().setTokens({}, {});
             finish({saysNoSuchAccount(reply.body) ? CloudResult::NoSuchAccount : CloudResult::WrongPassword},
                    done);
         });
}

void AccountSession::enter(const QJsonObject& login, const QString& loginType, const Done& done)
{
    const QString email = login["email"].toString();
    const QString accessToken = login["access_token"].toString();
    account().setLoginType(loginType);
    account().setAccountAndPassword(email, {});
    account().setUserInfo(email, login["username"].toString(), {}, {});
    account().setTokens(accessToken, login["refresh_token"].toString());
    readProfile(accessToken, done);
}

void AccountSession::readProfile(const QString& accessToken, const Done& done)
{
    send({.query = Query::Profile, .token = accessToken}, done, [this, done](const CloudApi::Reply& reply) {
        if (!isAnswer(reply)) return finish(reply.failure(), done);
        if (!storeProfile(reply.body)) return finish({CloudResult::WrongPassword, reply.error}, done);
        ++m_session;
        finish({CloudResult::SignedIn}, done);
    });
}

bool AccountSession::storeProfile(const QJsonObject& profile) const
{
    if (!hasAll(profile, {"name", "email", "country"})) return false;
    account().setUserInfo(profile["email"].toString(), profile["name"].toString(),
                          m_countries.value(profile["country"].toString()), profile["birthday"].toString());
    return true;
}

void AccountSession::renew(const QString& accessToken, const QString& refreshToken, const Done& done)
{
    m_renewals.append(done);
    if (m_renewals.size() > 1) return;
    const Done finishAll = [this](const CloudResult& result) {
        for (const Done& waiting : std::exchange(m_renewals, {})) waiting(result);
    };
    send({.query = Query::RenewLogin, .fields = {{"refresh_token", refreshToken}}, .token = accessToken},
         finishAll, [this, finishAll](const CloudApi::Reply& reply) {
             const QString access = reply.body["access_token"].toString();
             const QString refresh = reply.body["refresh_token"].toString();
             if (!reply.error && !access.isEmpty() && !refresh.isEmpty()) {
                 account().setTokens(access, refresh);
                 ++m_session;
                 if (account().getLoginType() == EMAIL_LOGIN)
                     m_api.send(this, {.query = Query::Profile, .token = access},
                                [this, session = m_session](const CloudApi::Reply& profile) {
                                    if (session == m_session) storeProfile(profile.body);
                                });
                 return finish({CloudResult::SignedIn}, finishAll);
             }
             // Without a network the user stays signed in for the next time.
             const bool refused = isAnswer(reply) || reply.status == 401;
             if (refused) account().setTokens({}, {});
             finish(refused ? CloudResult{CloudResult::WrongPassword, reply.error} : reply.failure(),
                    finishAll);
         });
}

void AccountSession::loginInBrowser(const QString& requestId, const QString& requestType, const Done& done)
{
    ++m_session;
    m_api.setChinaAccount(isChinaProvider(providers()[requestType]));
    if (const auto failure = m_api.openLoginPage(requestId, requestType))
        QTimer::singleShot(0, this, [done, failure] { done(*failure); });
    else
        checkBrowserLogin({requestId, requestType, done});
}

void AccountSession::checkBrowserLogin(const BrowserLogin& login)
{
    const qint64 serverTime = QDateTime::currentSecsSinceEpoch() + m_clockOffset;
    send({.query = Query::CheckBrowserLogin,
          .fields = {{"request_id", login.requestId},
                     {"request_type", login.requestType},
                     {"chktime", QString::number(serverTime)}}},
         login.done, [this, login](const CloudApi::Reply& reply) { onBrowserLoginChecked(login, reply); });
}

void AccountSession::onBrowserLoginChecked(const BrowserLogin& login, const CloudApi::Reply& reply)
{
    if (namesAccount(reply.body)) {
        if (isSignedIn(reply.body)) return enter(reply.body, providers()[login.requestType], login.done);
        return finish({CloudResult::WrongPassword, reply.error}, login.done);
    }
    if (login.deadline.hasExpired()) return finish({CloudResult::SessionEnded}, login.done);

    std::chrono::milliseconds wait = CloudApi::browserCheckInterval;
    const QJsonValue refusal = reply.body["data"];
    if (reply.status == 400 && refusal["message"].toString().contains("chktime is expired!")) {
        // This computer's clock is wrong. The first check that uses the server's clock need not wait.
        if (!m_clockOffset) wait = {};
        const auto serverTime = QDateTime::fromString(refusal["query"]["chktime"].toString(), Qt::ISODate);
        if (serverTime.isValid()) m_clockOffset = QDateTime::currentDateTime().secsTo(serverTime);
    }
    QTimer::singleShot(wait, this, [this, session = m_session, login] {
        if (session == m_session)
            checkBrowserLogin(login);
        else
            login.done({CloudResult::SessionEnded});
    });
}

void AccountSession::createAccount(const NewAccount& account, const Done& done)
{
    CloudApi::Request request{.query = Query::Register,
                              .fields = {{"email", account.email},
                                         {"password", account.password},
                                         {"name", account.name},
                                         {"country", account.country}}};
    if (!account.birthday.isEmpty()) request.fields["birthday"] = account.birthday;
    send(request, done, [done](const CloudApi::Reply& reply) {
        if (saysSuccess(reply.body))
            done({CloudResult::AccountCreated});
        else if (hasAll(reply.body, {"status", "message"}))
            done({CloudResult::AccountCreationFailed});
        else
            done(reply.failure());
    });
}

void AccountSession::logout(const Done& done)
{
    QString accessToken, refreshToken;
    account().getTokens(accessToken, refreshToken);
    ++m_session;
    if (accessToken.isEmpty()) return QTimer::singleShot(0, this, [done] { done({CloudResult::SignedOut}); });
    m_api.send(this,
               {.query = Query::Logout, .fields = {{"access_token", accessToken}}, .token = accessToken},
               [done](const CloudApi::Reply& reply) {
                   done(saysSuccess(reply.body) ? CloudResult{CloudResult::SignedOut} : reply.failure());
               });
}
