// The cloud account of the user: who is signed in, and the tokens with which the next start signs in again.
//
//   if (UserAccountController::getInstance()->getLoginState()) …
//
// Everything but the login state is stored, the tokens encrypted. CorvellCloud writes most of it. To sign the
// user out, call CorvellCloud::logout() and then clear(). GUI thread only.
#pragma once
#include "ui/SettingsGroup.h"

class UserAccountController {
public:
    static UserAccountController* getInstance();

    // Whether the user has signed in since the start of the program.
    bool getLoginState() const { return m_loggedIn; }
    void setLoginState(bool loggedIn) { m_loggedIn = loggedIn; }

    // "Quorvane" for an e-mail account, otherwise the provider: "Google", "Facebook", "Line" …
    QString getLoginType() const;
    void setLoginType(const QString& type);

    // Both are empty when nobody is signed in.
    void getTokens(QString& access, QString& refresh) const;
    void setTokens(const QString& access, const QString& refresh);

    // The country is a display name, the birthday "yyyy-MM-dd"; both may be empty.
    void getUserInfo(QString& email, QString& name, QString& country, QString& birthday) const;
    void setUserInfo(const QString& email, const QString& name, const QString& country,
                     const QString& birthday);

    // Stores the address with which the user signed in. The password is not stored, because nothing reads it.
    void setAccountAndPassword(const QString& email, const QString& password);

    // Forgets the account.
    void clear();

private:
    UserAccountController() = default;

    const SettingsGroup m_store{"UInfo"};
    bool m_loggedIn = false;
};
