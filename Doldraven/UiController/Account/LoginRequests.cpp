#include "Doldraven/UiController/Account/LoginRequests.h"
#include "Doldraven/Util/Cloud/UserAccountController.h"
#include <QUuid>

CorvellCloud::Callback LoginRequests::answer(Kind kind)
{
    return {this, [this, kind](const CloudResult& result) {
                if (result.code != CloudResult::SessionEnded && result.code != CloudResult::SignedOut)
                    emit answered(kind, result);
            }};
}

void LoginRequests::renew()
{
    QString access, refresh;
    UserAccountController::getInstance()->getTokens(access, refresh);
    CorvellCloud::getInstance()->loginQuorvaneByToken(access, refresh, answer(Renew));
}

void LoginRequests::loginInBrowser(const QString& provider)
{
    CorvellCloud::getInstance()->loginThirdParty(QUuid::createUuid().toString(QUuid::WithoutBraces), provider,
                                                 answer(Browser));
}

void LoginRequests::checkEmail(const QString& email)
{
    // The service can only be asked by signing in. Nobody has this password.
    const QString password = QUuid::createUuid().toString(QUuid::Id128).left(LoginRules::longestPassword);
    CorvellCloud::getInstance()->loginQuorvaneByPassword(email, password, answer(CheckEmail));
}

void LoginRequests::login(const QString& email, const QString& password)
{
    CorvellCloud::getInstance()->loginQuorvaneByPassword(email, password, answer(Login));
}

void LoginRequests::createAccount(const QString& email, const LoginRules::NewAccount& account)
{
    CorvellCloud::getInstance()->createQuorvaneAccount(email, account.password, account.name, account.country,
                                                       account.birthday.toString("yyyy-MM-dd"),
                                                       answer(CreateAccount));
}
