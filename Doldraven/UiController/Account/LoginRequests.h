// Sends the requests of the login dialog to the account service. Each ends with answered(), unless another
// sign-in has taken its place.
#pragma once
#include "Doldraven/UiController/Account/LoginRules.h"
#include "Doldraven/Util/Cloud/CorvellCloud.h"
#include <QObject>

class LoginRequests : public QObject {
    Q_OBJECT
public:
    enum Kind { Renew, Browser, CheckEmail, Login, CreateAccount };

    using QObject::QObject;

    // Signs in with the tokens of the last time.
    void renew();
    // `provider` is "qvx_google_login" or one like it.
    void loginInBrowser(const QString& provider);
    // The result is WrongPassword if there is an account for this address, and NoSuchAccount if not.
    void checkEmail(const QString& email);
    void login(const QString& email, const QString& password);
    void createAccount(const QString& email, const LoginRules::NewAccount& account);

signals:
    void answered(LoginRequests::Kind kind, const CloudResult& result);

private:
    CorvellCloud::Callback answer(Kind kind);
};
