// The values that CorvellCloud takes and returns.
#pragma once
#include "Doldraven/Util/Settings/StreamTargetStore.h"
#include <QObject>
#include <QPointer>
#include <QString>
#include <functional>

// How a request ended. The numbers are also shown to users, as in "(1153-4)".
struct CloudResult {
    enum Code {
        SignedIn = 1150,
        WrongPassword = 1151,
        ServerError = 1153, // also no network; `error` is the QNetworkReply::NetworkError
        NoSuchAccount = 1154,
        SessionEnded = 1155, // the user signed out, or began another sign-in
        SignedOut = 1156,
        NotSetUp = 1157, // endpoints.ini has no address for this service: nothing was sent
        NoBrowser = 1158,
        AccountCreated = 2150,
        AccountCreationFailed = 2151,
        NoPlatformAccount = 3163,
        LinkTimeout = 3164,
        PlatformLinked = 3165,
        NoFacebookPages = 3168, // the list could not be read
        NoSoopToken = 3169,
        NoRequestId = 3170,
        TokenNotStored = 3171, // it cannot be encrypted
        LinkExpired = 3172,    // the platform wants the account to be linked anew
    };

    int code = ServerError;
    int error = 0;
};

// What to call when a request has ended, and the object that this needs:
//
//   cloud->loginQuorvaneByPassword(mail, password, {this, [this](const CloudResult& result) { … }});
template <class Result>
class CloudCallback {
public:
    CloudCallback() = default;
    CloudCallback(QObject* context, std::function<void(const Result&)> done)
        : m_context(context), m_done(std::move(done))
    {
    }

    QObject* context() const { return m_context; }
    void operator()(const Result& result) const
    {
        if (m_context) m_done(result);
    }

private:
    QPointer<QObject> m_context;
    std::function<void(const Result&)> m_done;
};

// A place where a Facebook account can post.
struct FbPageInfo {
    enum Kind { Timeline = 0, Page = 3 };

    QString name;
    QString id; // "-1" for the account's own timeline
    int kind = Timeline;
};
Q_DECLARE_METATYPE(FbPageInfo)

// A broadcast on a linked account.
struct StreamAddressRequest {
    QString targetId;
    QString token; // of SOOP itself, for a target that has one
    QString accountId;
    CDN_TYPE platform = CDN_TWITCH;
    QString resolution; // "1920x1080"
    QString frameRate;  // "30fps" or "60fps"
    QString title;
    QString description;
    QString privacy;
    QString pageId; // a Facebook page; otherwise empty
};

struct StreamAddress {
    QString url;
    QString key; // a secret
    // Why there is no address: LinkExpired, ServerError or NotSetUp.
    CloudResult failure;

    bool ok() const { return !url.isEmpty() && !key.isEmpty(); }
};
