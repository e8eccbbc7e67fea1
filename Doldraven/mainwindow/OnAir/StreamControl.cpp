#include "Doldraven/mainwindow/OnAir/StreamControl.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Output/GraphOutputs.h"
#include "Doldraven/Util/Tool.h"
#include "Doldraven/mainwindow/OnAir/OnAirMessages.h"
#include "Doldraven/mainwindow/OnAir/OutputGraphs.h"
#include "Doldraven/mainwindow/OnAir/OutputRules.h"
#include "Doldraven/mainwindow/OnAir/StoredOutputSettings.h"
#include "Doldraven/mainwindow/OnAir/StreamAddresses.h"
#include "ui/AutoLogger.h"
#include "ui/MessageDialog.h"

namespace {

void startOnOutputGraph(bool portraitTwin, QList<StreamTargetInfo> targets, StreamSettings settings,
                        const JoinedCallback& started)
{
    targets.removeIf(
        [&](const StreamTargetInfo& target) { return isPortraitTarget(target) != portraitTwin; });
    if (targets.isEmpty()) return;
    settings.portrait |= portraitTwin;
    if (CGraphManager* graph = CSceneManager::singleton()->runOutputGraph(portraitTwin))
        graph->outputs().startMultiStream(targets, settings, started);
    else
        started(OutputResult{OutputResult::NoGraph, OutputResult::unknownError});
}

} // namespace

void StreamControl::confirmAndStart()
{
    AutoLogger trace("StreamControl::confirmAndStart");
    if (state() != OutputState::Idle) return;
    if (!Tool::getInstance()->checkAv1EncoderSupported(false)) return m_messages.showAv1Refusal(false);
    const QList<StreamTargetInfo> targets = enabledTargetsOrOpenSettings();
    if (targets.isEmpty()) return;
    const auto confirm = [this, targets] {
        m_messages.confirmStreamStart(targets, [this, targets] { startMultiStream(targets); });
    };
    if (storedStreamSettings(false).hdr)
        m_messages.confirmHdrStream(targets, confirm);
    else
        confirm();
}

bool StreamControl::checkStreamPlatformAndStartQuickly()
{
    return state() == OutputState::Idle && startMultiStream(enabledTargetsOrOpenSettings());
}

bool StreamControl::startMultiStream(const QList<StreamTargetInfo>& targets)
{
    return begin(targets, storedStreamSettings(false));
}

bool StreamControl::startStream(const QString& url, const QString& key, int bitRate)
{
    StreamTargetInfo target = singleStreamTarget(url, key);
    if (bitRate > 0) target.nBitrate = bitRate;
    return begin({target}, singleStreamSettings());
}

bool StreamControl::begin(const QList<StreamTargetInfo>& targets, const StreamSettings& settings)
{
    AutoLogger trace("StreamControl::begin");
    if (state() != OutputState::Idle || targets.isEmpty()) return false;
    setState(OutputState::Starting);
    auto* addresses = new StreamAddresses(targets, this);
    connect(this, &StreamControl::stateChanged, addresses, &QObject::deleteLater);
    connect(addresses, &StreamAddresses::fetched, this,
            [this, addresses, settings] { onAddressesFetched(addresses, settings); });
    if (addresses->isComplete())
        startStreams(targets, settings);
    else
        fetchAddresses(addresses);
    return true;
}

void StreamControl::fetchAddresses(StreamAddresses* addresses)
{
    if (!isUnattended()) m_messages.showStreamPreparation(addresses, [this] { stop(); });
    addresses->fetch();
}

void StreamControl::onAddressesFetched(StreamAddresses* addresses, const StreamSettings& settings)
{
    if (state() != OutputState::Starting) return;
    if (addresses->isComplete()) return startStreams(addresses->targets(), settings);
    if (isUnattended()) return stop();
    const QList<StreamTargetInfo> ready = addresses->readyTargets();
    if (ready.isEmpty()) {
        const CloudResult failure = *addresses->failureOf(addresses->targets().first());
        return stop([this, failure] { m_messages.showNoStreamAddress(failure); });
    }
    m_messages.askIncompleteStart(addresses, [this, addresses, ready, settings](int answer) {
        if (state() != OutputState::Starting) return;
        if (answer == QDialog::Accepted)
            startStreams(ready, settings);
        else if (answer == MessageDialog::TryAgain)
            fetchAddresses(addresses);
        else
            stop();
    });
}

void StreamControl::startStreams(const QList<StreamTargetInfo>& targets, const StreamSettings& settings)
{
    const JoinedCallback started(this, unlessStopped([this](const OutputResult& result) {
                                     if (result.ok())
                                         setState(OutputState::Running);
                                     else
                                         fail([this, result] { m_messages.showStreamError(result); });
                                 }));
    for (const bool portraitTwin : {false, true})
        startOnOutputGraph(portraitTwin, targets, settings, started);
}

void StreamControl::stopOn(GraphOutputs& outputs, const JoinedCallback& stopped)
{
    outputs.stopMultiStream(stopped);
}

QList<StreamTargetInfo> StreamControl::targets() const
{
    QList<StreamTargetInfo> targets;
    for (CGraphManager* graph : OutputGraphs::all()) targets += graph->outputs().streamTargets();
    return targets;
}

QList<StreamTargetInfo> StreamControl::enabledTargetsOrOpenSettings()
{
    const QList<StreamTargetInfo> targets = buildStreamTargetList();
    if (targets.isEmpty()) emit openMultiCdnPage();
    return targets;
}
