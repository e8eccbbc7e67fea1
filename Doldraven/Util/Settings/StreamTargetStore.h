// The stored stream targets: one group for each below "StreamProfile", named by the target's id.
// GlobalSettingController inherits these operations.
//
//   for (const QString& id : settings->getVerticalProfileList(false))
//       if (const StreamProfileInfo2 target = settings->getStreamProfileInfo2(id); target.enable) …
//
// Keys and tokens are encrypted in the file. With an empty id setters write nothing and the getters of
// single pieces leave their outputs alone. Any thread may call.
#pragma once
#include "ui/SettingsGroup.h"
#include <QMetaType>

enum CDN_TYPE : int {
    CDN_TWITCH = 0,
    CDN_YOUTUBE = 1,
    CDN_FACEBOOK = 2,
    CDN_SOOP = 3,
    CDN_RTMP = 4,
    CDN_KICK = 5
};
Q_DECLARE_METATYPE(CDN_TYPE)

// "Twitch", "YouTube" and so on; "RTMP" for an unknown type.
QString cdnName(int type);

// The ids of the targets of a dual-stream profile's portrait output begin with this.
inline const QString VERTICAL_TARGET_PREFIX = QStringLiteral("VerticalProfiles/");

// A target without its account. The initial values are the defaults of missing keys.
struct StreamProfileInfo2 {
    QString id;
    CDN_TYPE type = CDN_RTMP;
    QString channel;
    QString serverUrl;
    QString key;
    // In kbit/s.
    int bitRate = 6000;
    // Landscape, also for a portrait target.
    QString resolution = "1920x1080";
    int fps = 60;
    // "H.264", "HEVC" or "AV1", in any case: compare codecOf() it.
    QString encoder = "h.264";
    bool enable = true;
    QString title = "Streaming";
    QString desc = "Streaming";
    QString privacy = "PUBLIC";

    // `resolution` as a size; 0x0 unless it has exactly two parts.
    QSize size() const;
    bool isVertical() const { return id.startsWith(VERTICAL_TARGET_PREFIX); }
    // For example "Twitch(channel)".
    QString displayName() const { return cdnName(type) + '(' + channel + ')'; }
};

// The setters that return bool return false, and write nothing, when a secret cannot be encrypted or the
// id is empty.
class StreamTargetStore {
public:
    // The ids of the portrait targets, or of the landscape targets, oldest first.
    QStringList getVerticalProfileList(bool vertical) const;
    // An unused id made from the current time. Nothing is stored under it yet.
    QString newStreamProfileId(bool vertical) const;
    void removeStreamProfileKey(const QString& id);

    // The target that was last started on its own.
    QString getCurrentStreamProfile() const;
    void setCurrentStreamProfile(const QString& id);

    StreamProfileInfo2 getStreamProfileInfo2(const QString& id) const;
    void getStreamProfileInfo2(const QString& id, int& type, QString& channel, QString& serverUrl,
                               QString& key, int& bitRate, QString& resolution, int& fps,
                               QString& encoder) const;
    bool setStreamProfileInfo2(const QString& id, int type, const QString& channel, const QString& serverUrl,
                               const QString& key, int bitRate, const QString& resolution, int fps,
                               const QString& encoder);

    // The short form of the same record. Its default bitrate is 2500.
    void getStreamProfileInfo(const QString& id, QString& channel, QString& serverUrl, QString& key,
                              int& bitRate) const;
    bool setStreamProfileInfo(const QString& id, const QString& channel, const QString& serverUrl,
                              const QString& key, int bitRate);

    void getStreamProfileInfo2Enable(const QString& id, bool& enable) const;
    void setStreamProfileInfo2Enable(const QString& id, bool enable);

    // "H.264" by default. A stored "H.265" is rewritten as "HEVC".
    QString getStreamVideoFormat(const QString& id);
    void setStreamVideoFormat(const QString& id, const QString& format);

    void getStreamProfileInfo2Title(const QString& id, QString& title, QString& desc, QString& privacy) const;
    void setStreamProfileInfo2Title(const QString& id, const QString& title, const QString& desc,
                                    const QString& privacy);

    // The name is the target's channel; the getter returns the mail address when that is empty.
    void getStreamProfileInfo2AccoutIdAndName(const QString& id, QString& accountId, QString& name,
                                              QString& mail) const;
    void setStreamProfileInfo2AccoutIdAndName(const QString& id, const QString& accountId,
                                              const QString& name, const QString& mail);

    // fbType is 0 for the user's timeline and 3 for a page.
    void getStreamProfileInfo2FbPageIdAndName(const QString& id, QString& fbUserId, QString& fbPageName,
                                              int& fbType) const;
    void setStreamProfileInfo2FbPageIdAndName(const QString& id, const QString& fbUserId,
                                              const QString& fbPageName, int fbType);

    // The expiry is in seconds since the epoch.
    void getStreamProfileInfo2TokenAndExpireOn(const QString& id, QString& token, QString& refreshToken,
                                               int& expire) const;
    bool setStreamProfileInfo2TokenAndExpireOn(const QString& id, const QString& token,
                                               const QString& refreshToken, unsigned expire);

    void getStreamProfileInfo2SoopPlatformToken(const QString& id, QString& soopToken,
                                                QString& soopRefreshToken) const;
    bool setStreamProfileInfo2SoopPlatformToken(const QString& id, const QString& soopToken,
                                                const QString& soopRefreshToken);

private:
    SettingsGroup target(const QString& id) const { return m_targets.group(id.toStdString()); }

    const SettingsGroup m_targets{"StreamProfile"};
};
