#include "Doldraven/mainwindow/OnAir/StreamControl.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Output/GraphOutputs.h"
#include "Doldraven/Util/Tool.h"
#include "Doldraven/mainwindow/OnAir/OnAirMessages.h"
#include "Doldraven/mainwindow/OnAir/OutputGraphs.h"
#include "Doldraven/mainwindow/OnAir/OutputRules.h"
#include "Doldraven/mainwindow/OnAir/StoredOutputSettings.h"
#include "ui/AutoLogger.h"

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
    if (!targets.isEmpty())
        m_messages.confirmStreamStart(targets, [this, targets] { startMultiStream(targets); });
}

bool StreamControl::checkStreamPlatformAndStartQuickly()
{
    return state() == OutputState::Idle && startMultiStream(enabledTargetsOrOpenSettings());
}

bool StreamControl::startMultiStream(const QList<StreamTargetInfo>& targets)
{
    return begin(targets, storedStreamSettings(false));
}

bool StreamControl::startStream(const QString& url, const QString& key)
{
    return begin({singleStreamTarget(url, key)}, singleStreamSettings());
}

bool StreamControl::begin(const QList<StreamTargetInfo>& targets, const StreamSettings& settings)
{
    AutoLogger trace("StreamControl::begin");
    if (state() != OutputState::Idle || targets.isEmpty()) return false;
    setState(OutputState::Starting);
    const JoinedCallback started(this, unlessStopped([this](const OutputResult& result) {
                                     if (result.ok())
                                         setState(OutputState::Running);
                                     else
                                         stop([this, result] { m_messages.showStreamError(result); });
                                 }));
    for (const bool portraitTwin : {false, true})
        startOnOutputGraph(portraitTwin, targets, settings, started);
    return true;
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
