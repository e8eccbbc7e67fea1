#include "Doldraven/Util/Settings/StreamTargetStore.h"

#include <QDateTime>

namespace {
constexpr char VERTICAL_GROUP[] = "VerticalProfiles";
}

QString cdnName(int type)
{
    static const QStringList names = {"Twitch", "YouTube", "Facebook", "SOOP", "RTMP", "KICK"};
    return names.value(type, names[CDN_RTMP]);
}

QSize StreamProfileInfo2::size() const
{
    const QStringList parts = resolution.split('x');
    return parts.size() == 2 ? QSize(parts[0].toInt(), parts[1].toInt()) : QSize(0, 0);
}

QStringList StreamTargetStore::getVerticalProfileList(bool vertical) const
{
    QStringList ids = (vertical ? m_targets.group(VERTICAL_GROUP) : m_targets).children();
    if (vertical)
        for (QString& id : ids) id.prepend(VERTICAL_TARGET_PREFIX);
    else
        ids.removeAll(VERTICAL_GROUP);
    return ids;
}

QString StreamTargetStore::newStreamProfileId(bool vertical) const
{
    const QStringList taken = getVerticalProfileList(vertical);
    for (qint64 time = QDateTime::currentMSecsSinceEpoch();; ++time) {
        const QString id = (vertical ? VERTICAL_TARGET_PREFIX : QString()) + QString::number(time);
        if (!taken.contains(id)) return id;
    }
}

void StreamTargetStore::removeStreamProfileKey(const QString& id)
{
    m_targets.remove(id.toStdString());
}

QString StreamTargetStore::getCurrentStreamProfile() const
{
    return m_targets.get("CurrentStreamProfile", "");
}

void StreamTargetStore::setCurrentStreamProfile(const QString& id)
{
    m_targets.set("CurrentStreamProfile", id);
}

StreamProfileInfo2 StreamTargetStore::getStreamProfileInfo2(const QString& id) const
{
    const SettingsGroup group = target(id);
    StreamProfileInfo2 info{.id = id};
    info.type = CDN_TYPE(group.get("Type", int(info.type)));
    info.channel = group.get("Channel", info.channel);
    info.serverUrl = group.get("ServerUrl", info.serverUrl);
    info.key = group.getSecret("Key");
    info.bitRate = group.get("nBitRate", info.bitRate);
    info.resolution = group.get("Resolution", info.resolution);
    info.fps = group.get("Fps", info.fps);
    info.encoder = group.get("Encoder", info.encoder);
    getStreamProfileInfo2Enable(id, info.enable);
    getStreamProfileInfo2Title(id, info.title, info.desc, info.privacy);
    // No encoder accepts these, and the target could never be streamed to.
    const StreamProfileInfo2 defaults;
    if (info.bitRate < 100 || info.bitRate > 500'000) info.bitRate = defaults.bitRate;
    if (info.fps < 1 || info.fps > 240) info.fps = defaults.fps;
    if (info.size().isEmpty()) info.resolution = defaults.resolution;
    return info;
}

void StreamTargetStore::getStreamProfileInfo2(const QString& id, int& type, QString& channel,
                                              QString& serverUrl, QString& key, int& bitRate,
                                              QString& resolution, int& fps, QString& encoder) const
{
    const StreamProfileInfo2 info = getStreamProfileInfo2(id);
    type = info.type;
    channel = info.channel;
    serverUrl = info.serverUrl;
    key = info.key;
    bitRate = info.bitRate;
    resolution = info.resolution;
    fps = info.fps;
    encoder = info.encoder;
}

bool StreamTargetStore::setStreamProfileInfo2(const QString& id, int type, const QString& channel,
                                              const QString& serverUrl, const QString& key, int bitRate,
                                              const QString& resolution, int fps, const QString& encoder)
{
    if (!setStreamProfileInfo(id, channel, serverUrl, key, bitRate)) return false;
    const SettingsGroup group = target(id);
    group.set("Type", type);
    group.set("Resolution", resolution);
    group.set("Fps", fps);
    group.set("Encoder", encoder);
    return true;
}

void StreamTargetStore::getStreamProfileInfo(const QString& id, QString& channel, QString& serverUrl,
                                             QString& key, int& bitRate) const
{
    const SettingsGroup group = target(id);
    channel = group.get("Channel", "");
    serverUrl = group.get("ServerUrl", "");
    key = group.getSecret("Key");
    bitRate = group.get("nBitRate", 2500);
}

bool StreamTargetStore::setStreamProfileInfo(const QString& id, const QString& channel,
                                             const QString& serverUrl, const QString& key, int bitRate)
{
    const SettingsGroup group = target(id);
    if (id.isEmpty() || !group.setSecret("Key", key)) return false;
    group.set("Channel", channel);
    group.set("ServerUrl", serverUrl);
    group.set("nBitRate", bitRate);
    return true;
}

void StreamTargetStore::getStreamProfileInfo2Enable(const QString& id, bool& enable) const
{
    if (!id.isEmpty()) enable = target(id).get("Enable", true);
}

void StreamTargetStore::setStreamProfileInfo2Enable(const QString& id, bool enable)
{
    if (!id.isEmpty()) target(id).set("Enable", enable);
}

QString StreamTargetStore::getStreamVideoFormat(const QString& id)
{
    const QString format = target(id).get("Encoder", "H.264");
    if (!format.contains("H.265", Qt::CaseInsensitive)) return format;
    setStreamVideoFormat(id, "HEVC");
    return "HEVC";
}

void StreamTargetStore::setStreamVideoFormat(const QString& id, const QString& format)
{
    if (!id.isEmpty()) target(id).set("Encoder", format);
}

void StreamTargetStore::getStreamProfileInfo2Title(const QString& id, QString& title, QString& desc,
                                                   QString& privacy) const
{
    if (id.isEmpty()) return;
    const SettingsGroup group = target(id);
    const StreamProfileInfo2 defaults;
    title = group.get("Title", defaults.title);
    desc = group.get("Desc", defaults.desc);
    privacy = group.get("Privacy", defaults.privacy);
}

void StreamTargetStore::setStreamProfileInfo2Title(const QString& id, const QString& title,
                                                   const QString& desc, const QString& privacy)
{
    if (id.isEmpty()) return;
    const SettingsGroup group = target(id);
    group.set("Title", title);
    group.set("Desc", desc);
    group.set("Privacy", privacy);
}

void StreamTargetStore::getStreamProfileInfo2AccoutIdAndName(const QString& id, QString& accountId,
                                                             QString& name, QString& mail) const
{
    if (id.isEmpty()) return;
    const SettingsGroup group = target(id);
    accountId = group.get("AccountId", "");
    mail = group.get("Mail", "");
    name = group.get("Channel", "");
    if (name.isEmpty()) name = mail;
}

void StreamTargetStore::setStreamProfileInfo2AccoutIdAndName(const QString& id, const QString& accountId,
                                                             const QString& name, const QString& mail)
{
    if (id.isEmpty()) return;
    const SettingsGroup group = target(id);
    group.set("Channel", name);
    group.set("AccountId", accountId);
    group.set("Mail", mail);
}

void StreamTargetStore::getStreamProfileInfo2FbPageIdAndName(const QString& id, QString& fbUserId,
                                                             QString& fbPageName, int& fbType) const
{
    if (id.isEmpty()) return;
    const SettingsGroup group = target(id);
    fbUserId = group.get("FbUserId", "");
    fbPageName = group.get("FbPageName", "");
    fbType = group.get("FbType", 0);
}

void StreamTargetStore::setStreamProfileInfo2FbPageIdAndName(const QString& id, const QString& fbUserId,
                                                             const QString& fbPageName, int fbType)
{
    if (id.isEmpty()) return;
    const SettingsGroup group = target(id);
    group.set("FbUserId", fbUserId);
    group.set("FbPageName", fbPageName);
    group.set("FbType", fbType);
}

void StreamTargetStore::getStreamProfileInfo2TokenAndExpireOn(const QString& id, QString& token,
                                                              QString& refreshToken, int& expire) const
{
    if (id.isEmpty()) return;
    const SettingsGroup group = target(id);
    token = group.getSecret("Token");
    refreshToken = group.getSecret("RefreshToken");
    // Stored unsigned: a caller that passes the value back gets the same bits after 2038 too.
    expire = int(group.get("Expire", qint64(0)));
}

bool StreamTargetStore::setStreamProfileInfo2TokenAndExpireOn(const QString& id, const QString& token,
                                                              const QString& refreshToken, unsigned expire)
{
    const SettingsGroup group = target(id);
    if (id.isEmpty() || !group.setSecret("Token", token) || !group.setSecret("RefreshToken", refreshToken))
        return false;
    group.set("Expire", expire);
    return true;
}

void StreamTargetStore::getStreamProfileInfo2SoopPlatformToken(const QString& id, QString& soopToken,
                                                               QString& soopRefreshToken) const
{
    if (id.isEmpty()) return;
    soopToken = target(id).getSecret("SoopToken");
    soopRefreshToken = target(id).getSecret("SoopRefreshToken");
}

bool StreamTargetStore::setStreamProfileInfo2SoopPlatformToken(const QString& id, const QString& soopToken,
                                                               const QString& soopRefreshToken)
{
    return !id.isEmpty() && target(id).setSecret("SoopToken", soopToken) &&
           target(id).setSecret("SoopRefreshToken", soopRefreshToken);
}
