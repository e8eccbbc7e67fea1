// Signs the user in and out of the cloud account, and keeps UserAccountController up to date. Private to
// CorvellCloud.
//
// Signing out, a successful sign-in and a new browser login each end every other sign-in that is under way,
// so that a late reply never changes the account. Those end with CloudResult::SessionEnded.
#pragma once
#include "Doldraven/Util/Cloud/CloudApi.h"
#include <QDeadlineTimer>

class AccountSession : public QObject {
public:
    using Done = std::function<void(const CloudResult&)>;

    struct NewAccount {
        QString email;
        QString password;
        QString name;
        QString country;
        QString birthday;
    };

    // `countries` gives the display names for the country codes of a profile.
    AccountSession(CloudApi& api, const QMap<QString, QString>& countries, QObject* parent);

    void login(const QString& email, const QString& password, const Done& done);
    void renew(const QString& accessToken, const QString& refreshToken, const Done& done);
    void loginInBrowser(const QString& requestId, const QString& requestType, const Done& done);
    // Ends with AccountCreated; signing in to the new account is left to the caller.
    void createAccount(const NewAccount& account, const Done& done);
    void logout(const Done& done);

private:
    struct BrowserLogin;
    using Handler = std::function<void(const CloudApi::Reply&)>;

    void send(const CloudApi::Request& request, const Done& done, const Handler& handler);
    void checkBrowserLogin(const BrowserLogin& login);
    void onBrowserLoginChecked(const BrowserLogin& login, const CloudApi::Reply& reply);
    void enter(const QJsonObject& login, const QString& loginType, const Done& done);
    void readProfile(const QString& accessToken, const Done& done);
    // Returns false if this is no profile.
    bool storeProfile(const QJsonObject& profile) const;
    static void finish(const CloudResult& result, const Done& done);

    CloudApi& m_api;
    const QMap<QString, QString>& m_countries;
    unsigned m_session = 0;
    // Callers that wait for the renewal under way. A second request would present a token that is used up.
    QList<Done> m_renewals;
    // How far the server's clock is ahead of this computer's, in seconds.
    qint64 m_clockOffset = 0;
};
