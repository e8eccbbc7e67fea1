// One destination of a live stream: what is sent there and, while it runs, how well it arrives.
#pragma once
#include <QString>

// The key and the address in what a user has pasted. A web page may have broken the line, which the fields do
// not show. White space never belongs to a key, and a line break never to an address.
inline QString streamKeyIn(QString text)
{
    return text.removeIf([](QChar character) { return character.isSpace(); });
}
inline QString serverUrlIn(QString text)
{
    return text.removeIf([](QChar character) { return character.isSpace() && character != ' '; }).trimmed();
}

struct StreamTargetInfo {
    enum Status { Ok = 0, Unstable = 1, Failed = 2 };
    enum class Cause { Unknown, Refused, Encoder }; // of a failure: the server closes each connection, …

    QString strId; // settings group; portrait targets begin with "VerticalProfiles/"
    QString strServerUrl;
    QString strKey; // a secret: never logged or shown
    QString strChannel;
    QString strToken;
    QString strAccountId;
    QString strRefreshToken;
    QString strTitle;
    QString strFbPageId;
    QString strDescription;
    QString strPrivacy;
    int nWidth = 0; // landscape orientation, as stored
    int nHeight = 0;
    int nFps = 0;
    int nBitrate = 0; // kbit/s
    int nType = 4;    // CDN_TYPE; 4 is a custom RTMP server
    int nStatus = Unstable;
    Cause cause = Cause::Unknown;
    int nExpire = 0;
    bool bUseCloudUrl = true;
    double dCurrentRate = 0; // kbit/s
    QString strEncoder = QStringLiteral("h.264");

    bool hasAddress() const { return !strServerUrl.isEmpty() && !strKey.isEmpty(); }
};
