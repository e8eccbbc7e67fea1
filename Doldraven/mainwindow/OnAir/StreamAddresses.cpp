#include "Doldraven/mainwindow/OnAir/StreamAddresses.h"
#include "Doldraven/Util/Cloud/CorvellCloud.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/mainwindow/OnAir/OutputRules.h"
#include <QNetworkReply>

namespace {

bool needsAddress(const StreamTargetInfo& target)
{
    return target.nType != CDN_RTMP && !target.hasAddress();
}

StreamAddressRequest requestFor(const StreamTargetInfo& target)
{
    const bool described = target.nType == CDN_YOUTUBE || target.nType == CDN_FACEBOOK;
    return {.token = target.strToken,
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
    for (qsizetype index = 0; index < m_targets.size(); ++index)
        if (needsAddress(m_targets.at(index))) fetchOne(index, true);
}

void StreamAddresses::fetchOne(qsizetype index, bool mayRenewToken)
{
    const StreamTargetInfo& target = m_targets.at(index);
    const auto request =
        target.bUseCloudUrl ? &CorvellCloud::getLiveStreamUrl : &CorvellCloud::getSoopLiveStreamUrl;
    (CorvellCloud::getInstance()->*request)(
        requestFor(target),
        {this, [=, this](const StreamAddress& address) { onAddress(index, address, mayRenewToken); }});
}

void StreamAddresses::onAddress(qsizetype index, const StreamAddress& address, bool mayRenewToken)
{
    StreamTargetInfo& target = m_targets[index];
    if (address.ok()) {
        target.strServerUrl = normalizedServerUrl(address.url);
        target.strKey = address.key;
        return finishOne();
    }
    const bool refused = address.failure.error == QNetworkReply::AuthenticationRequiredError;
    m_failures[target.strId] =
        refused ? CloudResult{CloudResult::LinkExpired, address.failure.error} : address.failure;
    // The token may have run out since the start of the program.
    if (!refused || !mayRenewToken || !target.bUseCloudUrl) return finishOne();
    CorvellCloud::getInstance()->updateStreamToken(
        target.strId, {this, [=, this](bool renewed) { onTokenRenewed(index, renewed); }});
}

void StreamAddresses::onTokenRenewed(qsizetype index, bool renewed)
{
    if (!renewed) return finishOne();
    StreamTargetInfo& target = m_targets[index];
    GlobalSettingController::getInstance()->getStreamProfileInfo2TokenAndExpireOn(
        target.strId, target.strToken, target.strRefreshToken, target.nExpire);
    fetchOne(index, false);
}

void StreamAddresses::finishOne()
{
    if (--m_pending == 0) emit fetched();
}
