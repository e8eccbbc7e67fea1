#include "Doldraven/Util/Cloud/UserAccountController.h"

UserAccountController* UserAccountController::getInstance()
{
    static UserAccountController instance;
    return &instance;
}

QString UserAccountController::getLoginType() const
{
    return m_store.get("QuorvaneAccountLoginType", "");
}

void UserAccountController::setLoginType(const QString& type)
{
    m_store.set("QuorvaneAccountLoginType", type);
}

void UserAccountController::getTokens(QString& access, QString& refresh) const
{
    access = m_store.getSecret("QuorvaneAccessTokenInfo");
    refresh = m_store.getSecret("QuorvaneRefreshTokenInfo");
}

void UserAccountController::setTokens(const QString& access, const QString& refresh)
{
    m_store.setSecret("QuorvaneAccessTokenInfo", access);
    m_store.setSecret("QuorvaneRefreshTokenInfo", refresh);
}

void UserAccountController::getUserInfo(QString& email, QString& name, QString& country,
                                        QString& birthday) const
{
    email = m_store.get("UserInfoEmail", "");
    name = m_store.get("UserInfoName", "");
    country = m_store.get("UserInfoCountry", "");
    birthday = m_store.get("UserBirthDay", "");
}

void UserAccountController::setUserInfo(const QString& email, const QString& name, const QString& country,
                                        const QString& birthday)
{
    m_store.set("UserInfoEmail", email);
    m_store.set("UserInfoName", name);
    m_store.set("UserInfoCountry", country);
    m_store.set("UserBirthDay", birthday);
}

void UserAccountController::setAccountAndPassword(const QString& email, const QString&)
{
    m_store.set("QuorvaneAccount", email);
    m_store.set("QuorvanePassword", "");
}

void UserAccountController::clear()
{
    setUserInfo({}, {}, {}, {});
    setTokens({}, {});
    setAccountAndPassword({}, {});
    setLoginType({});
    setLoginState(false);
}
