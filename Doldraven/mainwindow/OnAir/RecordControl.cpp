#include "Doldraven/mainwindow/OnAir/RecordControl.h"
#include "Doldraven/Manager/CGraphManager.h"
#include "Doldraven/Manager/Output/GraphOutputs.h"
#include "Doldraven/Util/Tool.h"
#include "Doldraven/mainwindow/OnAir/OnAirMessages.h"
#include "Doldraven/mainwindow/OnAir/OutputGraphs.h"
#include "Doldraven/mainwindow/OnAir/StoredOutputSettings.h"
#include "Doldraven/mainwindow/OnAir/TimeDisplay.h"
#include "ui/AutoLogger.h"

using namespace std::chrono_literals;

RecordControl::RecordControl(OnAirMessages& messages) : m_messages(messages)
{
    m_tick.setInterval(500ms);
    m_tick.setTimerType(Qt::PreciseTimer);
    connect(&m_tick, &QTimer::timeout, this, &RecordControl::onTimeToCheckRecordTime);
    m_savingTick.setInterval(2s); // usually it is over by then
    m_savingTick.callOnTimeout(&m_messages, &OnAirMessages::showStillSaving);
    connect(this, &OutputControl::stateChanged, this, &RecordControl::onStateChanged);
    connect(&m_cards, &CardSync::failed, this, &RecordControl::finish);
    connect(&m_cards, &CardSync::full, this, &RecordControl::onCardFull);
    connect(&m_cards, &CardSync::runningLow, this, [this] {
        m_warnedOfLowSpace ? m_messages.showLowSpaceWarning(true)
                           : m_messages.showCardProblem(CardState::Low);
    });
}

void RecordControl::start()
{
    AutoLogger trace("RecordControl::start");
    if (state() != OutputState::Idle) return;
    if (Tool::getInstance()->checkAv1EncoderSupported(true))
        m_cards.confirmStart([this] { begin(false); });
    else
        m_messages.showAv1Refusal(true);
}

void RecordControl::startWithoutQuestion()
{
    AutoLogger trace("RecordControl::startWithoutQuestion");
    if (state() != OutputState::Idle) return;
    if (Tool::getInstance()->checkAv1EncoderSupported(true))
        m_cards.startWithoutQuestion([this] { begin(false); });
    else
        m_messages.showAv1Refusal(true);
}

void RecordControl::startUnattended()
{
    AutoLogger trace("RecordControl::startUnattended");
    if (state() != OutputState::Idle || !Tool::getInstance()->checkAv1EncoderSupported(true)) return;
    setUnattended(true);
    m_cards.begin(false, [this] { begin(false); });
}

// There is no recording, or it has just been stopped.
void RecordControl::onCardFull()
{
    m_saveFolder.prepare([this](const SaveFolder::Report& report) {
        if (judge(report).level == StorageState::Full)
            m_messages.showDiskFull(true, [this] { start(); });
        else
            m_messages.showCardProblem(CardState::Full);
    });
}

void RecordControl::begin(bool paused)
{
    if (state() != OutputState::Idle) return;
    m_messages.closeFolderOffer(); // the folder must not change under the new recording
    m_warnedOfLowSpace = false;
    m_elapsedBeforeResume = 0;
    setStorageLevel(StorageState::Enough); // until the folder is measured
    setState(OutputState::Starting);
    m_saveFolder.prepare(unlessStopped([this, paused](const SaveFolder::Report& report) {
        const StorageState::Level level = judge(report).level;
        if (level == StorageState::Missing)
            fail([this] { m_messages.showRecordPathErrorMsg(); });
        else if (level == StorageState::Full)
            continueInAnotherFolder(level, paused);
        else
            startFiles(report.path, paused);
    }));
}

void RecordControl::startFiles(const QString& folder, bool paused)
{
    const QList<CGraphManager*> graphs = OutputGraphs::runForRecording();
    m_fileCount = graphs.size();
    m_isMeasuring = m_hasFile = m_hasGap = false;
    m_folder = folder;
    m_path = timestampedPath(folder, QDateTime::currentDateTime(),
                             storedRecordSettings(false).audioOnly ? "mp3" : "mp4");

    const JoinedCallback started(this, unlessStopped([this, paused](const OutputResult& result) {
                                     if (result.ok())
                                         onStarted(paused);
                                     else
                                         fail([this, result] { m_messages.showRecordError(result); });
                                 }));
    if (graphs.isEmpty()) started(OutputResult{OutputResult::NoGraph, OutputResult::unknownError});
    for (CGraphManager* graph : graphs) {
        const bool twin = OutputGraphs::isPortraitTwin(graph);
        connect(&graph->outputs(), &GraphOutputs::recordAborted, this, &RecordControl::onAborted,
                Qt::UniqueConnection);
        connect(&graph->outputs(), &GraphOutputs::recordLostData, this, &RecordControl::onDataLost,
                Qt::UniqueConnection);
        if (!twin)
            connect(&graph->outputs(), &GraphOutputs::recordContinuesIn, this, &RecordControl::onContinuesIn,
                    Qt::UniqueConnection);
        graph->outputs().startRecord(twin ? makeVerticalFilePath(m_path) : m_path, storedRecordSettings(twin),
                                     started);
    }
}

void RecordControl::onStarted(bool paused)
{
    setState(OutputState::Running);
    setPaused(paused);
}

void RecordControl::setPaused(bool paused)
{
    AutoLogger trace("RecordControl::setPaused");
    if (state() != (paused ? OutputState::Running : OutputState::Paused)) return;

    // A recording that ignores the button would capture what the user believes to be off the record.
    const auto abortOnFailure = unlessStopped([this](const OutputResult& result) {
        if (!result.ok()) onAborted(false);
    });
    const JoinedCallback applied(this, [this, abortOnFailure](const OutputResult& result) {
        abortOnFailure(result);
        emit pauseApplied(result.ok());
    });
    for (CGraphManager* graph : recordingGraphs())
        paused ? graph->outputs().pauseRecord(applied) : graph->outputs().resumeRecord(applied);
    setState(paused ? OutputState::Paused : OutputState::Running);
}

void RecordControl::finish()
{
    AutoLogger trace("RecordControl::finish");
    if (!isRunning()) return;
    stop([this] { showOutcome(); });
}

void RecordControl::showOutcome()
{
    if (lastStopFailed()) return m_messages.showFailure("LAB_RECORD_INCOMPLETE");
    findFile([this, folder = m_folder, hasGap = m_hasGap](bool found) {
        if (!found)
            m_messages.showFailure("LAB_RECORD_INCOMPLETE");
        else if (hasGap)
            m_messages.showRecordGap();
        else
            m_messages.showSavedNotice(folder);
    });
}

void RecordControl::findFile(std::function<void(bool)> reported)
{
    m_saveFolder.measure(m_path, [reported](const SaveFolder::Report& report) {
        reported(report.freeMb >= 0 && !report.lacksFile);
    });
}

void RecordControl::stopOn(GraphOutputs& outputs, const JoinedCallback& stopped)
{
    outputs.stopRecord(stopped);
}

qint64 RecordControl::elapsedMs() const
{
    return m_elapsedBeforeResume + (m_sinceResume.isValid() ? m_sinceResume.elapsed() : 0);
}

void RecordControl::onStateChanged(OutputState state)
{
    m_elapsedBeforeResume = elapsedMs();
    if (state == OutputState::Running) {
        m_sinceResume.start();
        m_tick.start();
    } else {
        m_sinceResume.invalidate();
        m_tick.stop();
    }
    if (state == OutputState::Stopping) {
        m_savingTick.start();
    } else {
        m_savingTick.stop();
        m_messages.closeStillSaving();
    }
    m_cards.follow(state);
    emit timeChanged(m_elapsedBeforeResume);
}

void RecordControl::onAborted(bool diskFull)
{
    if (!isRunning() && state() != OutputState::Starting) return;
    const bool paused = state() == OutputState::Paused;
    if (diskFull)
        continueInAnotherFolder(StorageState::Full, paused);
    else
        fail([this, paused] { explainAbort(paused); });
}

void RecordControl::onDataLost()
{
    if (!std::exchange(m_hasGap, true) && isRunning()) m_messages.showDiskTooSlow();
}

void RecordControl::onContinuesIn(const QString& path)
{
    m_path = path;
    m_hasFile = false;
}

// A drive that was disconnected or has become read-only fails first, and is recognized afterwards.
void RecordControl::explainAbort(bool paused)
{
    m_saveFolder.prepare([this, paused](const SaveFolder::Report& report) {
        if (state() != OutputState::Idle) return; // the drive answered late
        if (judge(report).level == StorageState::Missing)
            m_messages.showFolderMissing([this, paused] { begin(paused); });
        else
            findFile([this](bool found) {
                m_messages.showFailure(found ? "LAB_RECORD_ABORTED" : "LAB_RECORD_INCOMPLETE");
            });
    });
}

void RecordControl::onTimeToCheckRecordTime()
{
    // A graph that was deleted has finished its file by itself.
    if (recordingGraphs().size() < m_fileCount || elapsedMs() >= TimeDisplay::limitMs) return finish();
    emit timeChanged(elapsedMs());
    if (std::exchange(m_isMeasuring, true)) return;
    m_saveFolder.measure(m_path, unlessStopped([this](const SaveFolder::Report& report) {
                             m_isMeasuring = false;
                             onFolderMeasured(report);
                         }));
}

void RecordControl::onFolderMeasured(const SaveFolder::Report& report)
{
    const StorageState storage = judge(report);
    emit remainingTimeChanged(storage.remainingSeconds);
    if (storage.level == StorageState::Full || storage.level == StorageState::Missing)
        return continueInAnotherFolder(storage.level, state() == OutputState::Paused);
    // Deleted while it grows: the rest would be lost as well. It only appears with the first encoded frame.
    if (m_hasFile && report.lacksFile)
        return fail([this] { m_messages.showFailure("LAB_RECORD_INCOMPLETE"); });
    m_hasFile = !report.lacksFile;

    const bool low = storage.level == StorageState::Low;
    if (!std::exchange(m_warnedOfLowSpace, low) && low)
        m_messages.showLowSpaceWarning(m_cards.cardState() == CardState::Low);
}

// The files are completed before the user is asked, so they are safe however long the answer takes.
void RecordControl::continueInAnotherFolder(StorageState::Level problem, bool paused)
{
    setStorageLevel(problem);
    if (isUnattended()) return stop();
    const bool full = problem == StorageState::Full;
    UI_LOG(Error) << (full ? "The save folder is full" : "The save folder has disappeared");
    stop([this, full, paused] {
        const auto restart = [this, paused] { begin(paused); };
        full ? m_messages.showDiskFull(false, restart) : m_messages.showFolderMissing(restart);
    });
}

void RecordControl::setStorageLevel(StorageState::Level level)
{
    if (std::exchange(m_storage, level) != level) emit storageLevelChanged();
}

StorageState RecordControl::judge(const SaveFolder::Report& report)
{
    const RecordSettings settings = storedRecordSettings(false);
    const int bitrate = settings.audioOnly ? settings.audioBitrate : settings.videoBitrate;
    const StorageState storage = judgeStorage(report.freeMb, bitrate * int(m_fileCount));
    setStorageLevel(storage.level);
    return storage;
}

QList<CGraphManager*> RecordControl::recordingGraphs() const
{
    QList<CGraphManager*> graphs = OutputGraphs::all();
    graphs.removeIf([](CGraphManager* graph) { return !graph->outputs().isRecording(); });
    return graphs;
}
