#include "Doldraven/Util/Cloud/CorvellCloud.h"

#include "Doldraven/Util/Cloud/AccountSession.h"
#include "Doldraven/Util/Cloud/LinkedAccounts.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "ui/Endpoints.h"
#include "ui/Texts.h"
#include <QCoreApplication>
#include <QLocale>

namespace {

QMap<QString, QString> countryNames()
{
    // Regions with a code of their own that are no countries to the service: Canary Islands, Ceuta, Diego
    // Garcia.
    const QStringList excluded = {"ic", "ea", "dg"};
    QMap<QString, QString> names;
    for (const QLocale& locale :
         QLocale::matchingLocales(QLocale::AnyLanguage, QLocale::AnyScript, QLocale::AnyTerritory)) {
        const QString code = QLocale::territoryToCode(locale.territory()).toLower();
        // Continents have numbers.
        if (code.size() == 2 && !excluded.contains(code))
            names[code] = QLocale::territoryToString(locale.territory());
    }
    return names;
}

} // namespace

CorvellCloud* CorvellCloud::getInstance()
{
    static CorvellCloud* instance = nullptr;
    if (!instance) {
        instance = new CorvellCloud;
        // Requests must end before the program does.
        qAddPostRoutine([] { delete std::exchange(instance, nullptr); });
    }
    return instance;
}

CorvellCloud::CorvellCloud()
    : m_mapCountry(countryNames()), m_api(new CloudApi(this)),
      m_account(new AccountSession(*m_api, m_mapCountry, this)), m_linked(new LinkedAccounts(*m_api, this))
{
}

bool CorvellCloud::getIsCurrentSetToGlobalServer()
{
    const QString language = GlobalSettingController::getInstance()->getAppLanguage();
    const bool chosen = !language.isEmpty() && language != "Unknown";
    return (chosen ? language : QLocale::system().name()) != "zh_CN";
}

QString CorvellCloud::webPage(const QString& path)
{
    QString site =
        Endpoints::value(getIsCurrentSetToGlobalServer() ? "Cloud/GlobalWebsite" : "Cloud/ChinaWebsite");
    if (site.endsWith('/')) site.chop(1);
    return site.isEmpty() ? site : site + path;
}

QString CorvellCloud::describe(const CloudResult& result)
{
    switch (result.code) {
    case CloudResult::NotSetUp:
        return uiText("LAB_CLOUD_NOT_SET_UP");
    case CloudResult::NoBrowser:
        return uiText("LAB_CLOUD_NO_BROWSER");
    case CloudResult::TokenNotStored:
        return uiText("LAB_CLOUD_TOKEN_NOT_STORED");
    case CloudResult::LinkExpired:
        return uiText("LAB_CLOUD_LINK_EXPIRED");
    default:
        return uiText("LAB_INTERNET_UNABLE") + QStringLiteral(" (%1)").arg(result.error);
    }
}

void CorvellCloud::report(const CloudResult& result, const Callback& done)
{
    emit sendResult(result.code, result.error);
    emit checkFinished();
    done(result);
}

std::function<void(const CloudResult&)> CorvellCloud::reporting(const Callback& done)
{
    return [this, done](const CloudResult& result) { report(result, done); };
}

void CorvellCloud::loginQuorvaneByPassword(const QString& email, const QString& password,
                                           const Callback& done)
{
    m_account->login(email, password, reporting(done));
}

void CorvellCloud::loginQuorvaneByToken(const QString& accessToken, const QString& refreshToken,
                                        const Callback& done)
{
    m_account->renew(accessToken, refreshToken, reporting(done));
}

void CorvellCloud::loginThirdParty(const QString& requestId, const QString& requestType, const Callback& done)
{
    m_account->loginInBrowser(requestId, requestType, reporting(done));
}

void CorvellCloud::createQuorvaneAccount(const QString& email, const QString& password, const QString& name,
                                         const QString& country, const QString& birthday,
                                         const Callback& done)
{
    m_account->createAccount({email, password, name, country, birthday},
                             [=, this](const CloudResult& result) {
                                 if (result.code != CloudResult::AccountCreated) return report(result, done);
                                 report(result, {});
                                 loginQuorvaneByPassword(email, password, done);
                             });
}

void CorvellCloud::logout(const Callback& done)
{
    m_account->logout(reporting(done));
}

void CorvellCloud::loginThirdPartyRequestId(CDN_TYPE platform, const QString& targetId, const Callback& done)
{
    finishQuery(CloudResult::SessionEnded, 0, false);
    m_linkDone = done;
    m_linked->link(platform, targetId, done.context(),
                   [this](const CloudResult& result) { report(result, std::exchange(m_linkDone, {})); });
}

void CorvellCloud::finishQuery(int nResultCode, int nErrorCode, bool emitResult)
{
    if (!m_linked->endLink()) return;
    const auto notify = [=, this, done = std::exchange(m_linkDone, {})] {
        if (emitResult) emit sendResult(nResultCode, nErrorCode);
        emit checkFinished();
        done({nResultCode, nErrorCode});
    };
    QMetaObject::invokeMethod(this, notify, Qt::QueuedConnection);
}

void CorvellCloud::getFacebookUserAndPages(const QString& targetId, const Callback& done)
{
    m_linked->readFacebookPages(targetId, reporting(done));
}

QList<FbPageInfo> CorvellCloud::getFbPageList() const
{
    return m_linked->facebookPages();
}

void CorvellCloud::getLiveStreamUrl(const StreamAddressRequest& request,
                                    const CloudCallback<StreamAddress>& done)
{
    m_linked->fetchAddress(request, reporting(request, done));
}

void CorvellCloud::getSoopLiveStreamUrl(const StreamAddressRequest& request,
                                        const CloudCallback<StreamAddress>& done)
{
    m_linked->fetchSoopAddress(request, reporting(request, done));
}

std::function<void(const StreamAddress&)> CorvellCloud::reporting(const StreamAddressRequest& request,
                                                                  const CloudCallback<StreamAddress>& done)
{
    return [this, request, done](const StreamAddress& address) {
        const bool ok = address.ok();
        emit getUrlAndKey(request.token, request.accountId, ok ? address.url : QString(),
                          ok ? address.key : QString());
        emit checkFinished();
        done(address);
    };
}

void CorvellCloud::updateStreamToken(const QString& targetId, const Callback& done)
{
    m_linked->renewToken(targetId, [this, targetId, done](const CloudResult& result) {
        emit updateStreamKeyAndRefresh(targetId, result.code == CloudResult::PlatformLinked);
        emit checkFinished();
        done(result);
    });
}
