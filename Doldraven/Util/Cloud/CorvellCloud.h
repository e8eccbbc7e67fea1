// The client of the maker's cloud account: signs the user in and out, links streaming accounts to stream
// targets, and fetches the addresses and keys that those stream to.
//
//   auto* cloud = CorvellCloud::getInstance();
//   cloud->loginQuorvaneByPassword(mail, password, {this, [this](const CloudResult& result) {
//       if (result.code == CloudResult::SignedIn) accept();
//   }});
//
// Every request returns at once and later calls its own callback exactly once, from the event loop, unless
// the callback's context object is gone. A silent server fails a request after ten seconds. The signals are
// emitted for every request, before the callback, for listeners that do not care whose request it was.
//
// While endpoints.ini names no service, nothing is sent and all requests end with CloudResult::NotSetUp.
// Passwords, tokens and keys are never logged. GUI thread only.
#pragma once
#include "Doldraven/Util/Cloud/CloudTypes.h"
#include <QMap>

class AccountSession;
class CloudApi;
class LinkedAccounts;

class CorvellCloud : public QObject {
    Q_OBJECT
public:
    using Callback = CloudCallback<CloudResult>;

    static CorvellCloud* getInstance();

    // Whether the user's language leads to the maker's global services, not to those for China.
    static bool getIsCurrentSetToGlobalServer();
    // The address of a page on the maker's web site, by its path; empty if there is no site.
    static QString webPage(const QString& path);
    // Explains a failure to the user, in one sentence.
    static QString describe(const CloudResult& result);
    // The names of all countries and regions by their lower-case ISO code, such as "de".
    const QMap<QString, QString> m_mapCountry;

    // ---- The account. UserAccountController keeps what these receive.

    // SignedIn, WrongPassword, NoSuchAccount or ServerError.
    void loginQuorvaneByPassword(const QString& email, const QString& password, const Callback& done = {});
    // Renews a stored sign-in. The stored tokens are cleared only when the server refuses them
    // (WrongPassword).
    void loginQuorvaneByToken(const QString& accessToken, const QString& refreshToken,
                              const Callback& done = {});
    // Opens a provider's login page in the browser and waits up to ten minutes for the user, even when the
    // callback's context is gone. `requestId` is a new UUID; `requestType` is "qvx_google_login" or one like
    // it.
    void loginThirdParty(const QString& requestId, const QString& requestType, const Callback& done = {});
    // Creates an account and signs in to it: AccountCreationFailed, or a result of that sign-in. The country
    // is a key of m_mapCountry. The birthday is "yyyy-MM-dd", or empty.
    void createQuorvaneAccount(const QString& email, const QString& password, const QString& name,
                               const QString& country, const QString& birthday, const Callback& done = {});
    // Tells the server, and ends every sign-in under way. The caller clears UserAccountController afterwards
    // and need not wait.
    void logout(const Callback& done = {});

    // ---- Linked streaming accounts

    // Links an account to a stream target: opens the platform's page in the browser, waits up to ten minutes
    // for the user, and then stores the account and its tokens in the target. The link ends, and stores
    // nothing, when the callback's context is destroyed, when finishQuery() is called or when another link
    // begins.
    void loginThirdPartyRequestId(CDN_TYPE platform, const QString& targetId, const Callback& done);
    // Ends the running link with this result. sendResult() is emitted only on request.
    void finishQuery(int nResultCode, int nErrorCode, bool emitResult);

    // Reads the places where the Facebook account of a target can post: PlatformLinked, NoFacebookPages or
    // LinkExpired.
    void getFacebookUserAndPages(const QString& targetId, const Callback& done);
    // The last list that was read, also by a link. The account's timeline is always the first entry.
    QList<FbPageInfo> getFbPageList() const;

    void getLiveStreamUrl(const StreamAddressRequest& request, const CloudCallback<StreamAddress>& done);
    // The same from SOOP itself, for a target that has a token of that platform.
    void getSoopLiveStreamUrl(const StreamAddressRequest& request, const CloudCallback<StreamAddress>& done);
    // Renews the tokens of a linked account and stores them in its target: PlatformLinked, or LinkExpired if
    // the service refuses. Other requests do this by themselves when a token has run out.
    void updateStreamToken(const QString& targetId, const Callback& done = {});

signals:
    void sendResult(int nResultCode, int nErrorCode);
    // A request has ended. Follows its other signals.
    void checkFinished();
    // Both texts are empty if there is no address.
    void getUrlAndKey(const QString& strToken, const QString& strAccountId, const QString& strUrl,
                      const QString& strKey);
    void updateStreamKeyAndRefresh(const QString& strId, bool bSuccess);

private:
    CorvellCloud();

    void report(const CloudResult& result, const Callback& done);
    std::function<void(const CloudResult&)> reporting(const Callback& done);
    std::function<void(const StreamAddress&)> reporting(const StreamAddressRequest& request,
                                                        const CloudCallback<StreamAddress>& done);

    CloudApi* const m_api;
    AccountSession* const m_account;
    LinkedAccounts* const m_linked;
    Callback m_linkDone;
};
