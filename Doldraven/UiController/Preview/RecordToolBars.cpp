#include "Doldraven/UiController/Preview/RecordToolBars.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Camera/SourceRecordings.h"
#include "Doldraven/Util/Analytics/Ga4Library.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/Util/Tool.h"
#include "ui/Build.h"
#include "ui/Clicks.h"
#include "ui/Look.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include <QPushButton>

using namespace std::chrono_literals;

namespace {

// Null when the card can be recorded on.
const char* cardProblemId(const QString& deviceId)
{
    DeviceRecordStatus card;
    QMap<QString, int> remainTimes;
    CSceneManager::singleton()->checkOutputGraphDeviceStatus(card, remainTimes, deviceId);
    if (!card.bHasSdCard) return "LAB_BAR_NO_CARD";
    if (!card.bIsSdFormatMatch) return "LAB_BAR_CARD_FORMAT";
    return card.bIsSdCardSpaceEnough ? nullptr : "LAB_BAR_CARD_FULL";
}

QString sourceRecordProblem(int code)
{
    switch (code) {
    case OutputResult::NoVideoEncoders:
    case OutputResult::NoEncoderForFormat:
    case OutputResult::NoAudioEncoders:
    case OutputResult::NoSuitableAudioEncoder:
        return uiText("LAB_BAR_NO_ENCODER");
    case OutputResult::SoftwareLimit:
        return uiText("LAB_BAR_SOFTWARE_LIMIT");
    case SourceRecordings::NoFolder:
        return uiText("LAB_CANT_RECORD_AND_SNAPSHOT");
    case SourceRecordings::StorageFull:
        return uiText("LAB_STORAGE_OF_PC_IS_FULL");
    case SourceRecordings::Incomplete:
        return uiText("LAB_BAR_RECORD_INCOMPLETE");
    default:
        return uiText("LAB_BAR_RECORD_FAILED").arg(code);
    }
}

} // namespace

RecordToolBar::RecordToolBar(const char* objectName, QWidget* parent)
    : QWidget(parent), m_record(Build::iconButton("btnDeviceRecord", "groupBtn", "LAB_BAR_RECORD_SOURCE")),
      m_stateLine(new QPushButton)
{
    setObjectName(objectName);
    setAttribute(Qt::WA_NativeWindow); // only a native window shows above the video
    setAttribute(Qt::WA_StyledBackground);
    setAttribute(Qt::WA_NoMousePropagation);
    setCursor(Qt::ArrowCursor);
    Look::setClass(this, "popupFrame");
    hide();

    m_stateLine->setObjectName("btnDeviceState");
    m_stateLine->setFixedSize(120, Build::controlHeight);
    m_stateLine->setFocusPolicy(Qt::TabFocus);
    Texts::bindToolTip(m_stateLine, "LAB_OPEN_RECORD_FOLDER");
    QHBoxLayout* row = Build::row(this, {4, 4, 4, 4});
    row->setSizeConstraint(QLayout::SetFixedSize);
    row->addWidget(m_record);
    row->addWidget(m_stateLine);

    const CSceneManager* scenes = CSceneManager::singleton();
    connect(m_record, &QPushButton::clicked, this,
            [this, scenes] { setRecording(!scenes->getDeviceRecordState(m_deviceId).recording); });
    Clicks::ignoreSecondClick(m_record); // it would end what the first one has begun
    connect(m_stateLine, &QPushButton::clicked, &Tool::openFolder);
    connect(scenes, &CSceneManager::deviceRecordingChanged, this, [this] {
        if (isVisible()) showState();
    });
    m_clock.callOnTimeout(this, &RecordToolBar::showState);
    m_idle.setInterval(3s);
    m_idle.callOnTimeout(this, [this] {
        if (!rect().contains(mapFromGlobal(QCursor::pos()))) hide();
    });
}

void RecordToolBar::setDeviceId(const QString& deviceId)
{
    if (std::exchange(m_deviceId, deviceId) != deviceId) showState();
}

void RecordToolBar::markActivityTime()
{
    m_idle.start();
    if (isVisible()) return;
    showState();
    show();
    raise();
    m_clock.start(500ms);
}

void RecordToolBar::toggleRecording()
{
    showState();
    m_record->click();
}

void RecordToolBar::showState()
{
    const DeviceRecordState state = CSceneManager::singleton()->getDeviceRecordState(m_deviceId);
    Look::setStyleProperty(m_record, "recording", state.recording);
    Texts::bindToolTip(m_record, state.recording ? "LAB_AV1_STOP_RECORD" : "LAB_BAR_RECORD_SOURCE");
    Look::setStyleProperty(m_stateLine, "recording", state.recording);
    if (state.recording)
        m_stateLine->setText(clockText(state.elapsedMs / 1000));
    else if (state.remainingSeconds >= 0)
        m_stateLine->setText(uiText("LAB_BAR_TIME_LEFT").arg(clockText(state.remainingSeconds)));
    else
        m_stateLine->setText(uiText("LAB_BAR_READY"));
}

void RecordToolBar::showProblem(const QString& text)
{
    MessageDialog::notify(window(), uiText("LAB_RECORD"), text);
}

void RecordToolBar::hideEvent(QHideEvent*)
{
    m_clock.stop();
    m_idle.stop();
    hide(); // or it would return with the window, without its timers
}

void RecordToolBar::leaveEvent(QEvent*)
{
    if (isVisible()) m_idle.start();
}

WidgetTk208ToolBar::WidgetTk208ToolBar(QWidget* parent) : RecordToolBar("WidgetTk208ToolBar", parent) {}

void WidgetTk208ToolBar::setRecording(bool on)
{
    auto* scenes = CSceneManager::singleton();
    if (on) scenes->checkDeviceRecordFormatChanged();
    if (!scenes->startOutputGraphDeviceRecord(on, deviceId()))
        showProblem(sourceRecordProblem(OutputResult::NoGraph));
    else if (on)
        Ga4Library::getInstance()->sendDevicePropertyIsOn("TK208", "SdCardOnlyRecord", true);
}

void WidgetTk208ToolBar::showState()
{
    RecordToolBar::showState();
    const bool recording = CSceneManager::singleton()->getDeviceRecordState(deviceId()).recording;
    const char* problemId = recording ? nullptr : cardProblemId(deviceId());
    if (problemId) stateLine()->setText(uiText(problemId));

    // A recording that accompanies the program's is stopped with it.
    const bool synchronised =
        recording && GlobalSettingController::getInstance()->getIsCurrentSyncDeviceRecord();
    Look::setStyleProperty(recordButton(), "synchronised", synchronised);
    recordButton()->setEnabled(!problemId && !synchronised);
    if (!recording || synchronised)
        Texts::bindToolTip(recordButton(), synchronised ? "LAB_BAR_SYNCHRONISED" : "LAB_BAR_RECORD_ON_CARD");
}

widgetSourceToolBar::widgetSourceToolBar(QWidget* parent, const char* objectName)
    : RecordToolBar(objectName, parent)
{
}

void widgetSourceToolBar::setRecording(bool on)
{
    auto* scenes = CSceneManager::singleton();
    const auto* settings = GlobalSettingController::getInstance();
    QSize resolution, frameRate;
    scenes->getOutputGraphVrrDeviceResolutionFps(deviceId(), resolution, frameRate);
    m_busy = true;
    showState();
    scenes->startOutputGraphVrrDeviceRecord(on, deviceId(), resolution, frameRate,
                                            settings->getRecordAudioChannel(), usesVrr(),
                                            [self = QPointer(this)](int code) {
                                                if (!self) return;
                                                self->m_busy = false;
                                                self->showState();
                                                if (code != OutputResult::Ok)
                                                    self->showProblem(sourceRecordProblem(code));
                                            });
}

void widgetSourceToolBar::showState()
{
    RecordToolBar::showState();
    recordButton()->setEnabled(!m_busy);
}

widgetToolBar::widgetToolBar(QWidget* parent)
    : widgetSourceToolBar(parent, "widgetToolBar"), m_vrr(new QPushButton)
{
    m_vrr->setObjectName("btnVrr");
    m_vrr->setCheckable(true);
    m_vrr->setFixedSize(44, Build::controlHeight);
    m_vrr->setFocusPolicy(Qt::TabFocus);
    Texts::bind(m_vrr, "LAB_BAR_VRR");
    Texts::bindToolTip(m_vrr, "LAB_BAR_VRR_TIP");
    layout()->addWidget(m_vrr);
}

void widgetToolBar::toggleVrr()
{
    showState();
    m_vrr->click();
}

bool widgetToolBar::usesVrr() const
{
    return m_vrr->isChecked();
}

void widgetToolBar::showState()
{
    widgetSourceToolBar::showState();
    m_vrr->setEnabled(!CSceneManager::singleton()->getDeviceRecordState(deviceId()).recording);
}
