#include "Doldraven/mainwindow/OnAir/StreamAddresses.h"
#include "Doldraven/Util/Cloud/CorvellCloud.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/mainwindow/OnAir/OutputRules.h"

namespace {

bool needsAddress(const StreamTargetInfo& target)
{
    return target.nType != CDN_RTMP && !target.hasAddress();
}

StreamAddressRequest requestFor(const StreamTargetInfo& target)
{
    const bool described = target.nType == CDN_YOUTUBE || target.nType == CDN_FACEBOOK;
    return {.targetId = target.strId,
            .token = target.strToken,
            .accountId = target.strAccountId,
            .platform = CDN_TYPE(target.nType),
            .resolution = QStringLiteral("%1x%2").arg(target.nWidth).arg(target.nHeight),
            .frameRate = target.nFps == 30 ? QStringLiteral("30fps") : QStringLiteral("60fps"),
            .title = target.strTitle,
            .description = described ? target.strDescription : QString(),
            .privacy = described ? target.strPrivacy : QString(),
            .pageId = target.strFbPageId};
}

} // namespace

void StreamAddresses::renewTokens()
{
    const auto* settings = GlobalSettingController::getInstance();
    for (const QString& id : settings->getVerticalProfileList(false) + settings->getVerticalProfileList(true))
        if (settings->getStreamProfileInfo2(id).type != CDN_RTMP)
            CorvellCloud::getInstance()->updateStreamToken(id);
}

QList<StreamTargetInfo> StreamAddresses::readyTargets() const
{
    QList<StreamTargetInfo> ready = m_targets;
    ready.removeIf(needsAddress);
    return ready;
}

std::optional<CloudResult> StreamAddresses::failureOf(const StreamTargetInfo& target) const
{
    return needsAddress(target) ? std::optional(m_failures.value(target.strId)) : std::nullopt;
}

void StreamAddresses::fetch()
{
    m_failures.clear();
    m_pending = int(m_targets.size() - readyTargets().size());
    for (qsizetype index = 0; index < m_targets.size(); ++index) {
        const StreamTargetInfo& target = m_targets.at(index);
        if (!needsAddress(target)) continue;
        const auto request =
            target.bUseCloudUrl ? &CorvellCloud::getLiveStreamUrl : &CorvellCloud::getSoopLiveStreamUrl;
        (CorvellCloud::getInstance()->*request)(
            requestFor(target),
            {this, [this, index](const StreamAddress& address) { onAddress(index, address); }});
    }
}

void StreamAddresses::onAddress(qsizetype index, const StreamAddress& address)
{
    StreamTargetInfo& target = m_targets[index];
    if (address.ok()) {
        target.strServerUrl = normalizedServerUrl(address.url);
        target.strKey = address.key;
    } else {
        m_failures[target.strId] = address.failure;
    }
    if (--m_pending == 0) emit fetched();
}
