#include "Doldraven/mainwindow/OnAir/OnAirBar.h"
#include "Doldraven/mainwindow/OnAir/TimeDisplay.h"
#include "Doldraven/mainwindow/OnAir/widgetMoreBtnMenu.h"
#include "ui/Build.h"
#include "ui/Clicks.h"
#include "ui/DialogRemainSpace.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include <QCheckBox>
#include <QEvent>

using namespace std::chrono_literals;

namespace {

constexpr int recordStopWidth = 144, syncedRecordStopWidth = 200;
constexpr int popupGap = 8;

QLabel* addIcon(QBoxLayout* row, const char* name, int size)
{
    auto* icon = Build::add<QLabel>(row, name);
    icon->setFixedSize(size, size);
    return icon;
}

QLabel* createIdleTime()
{
    auto* time = new QLabel("00:00:00");
    time->setObjectName("idleTime");
    time->setAlignment(Qt::AlignCenter);
    return time;
}

template <class Button>
Button* addButton(QBoxLayout* row, const char* name, const char* toolTipId)
{
    auto* button = Build::iconButton<Button>(name, nullptr, toolTipId);
    button->setAttribute(Qt::WA_StyledBackground); // draws the icon twice, which gives it firm edges
    row->addWidget(button);
    return button;
}

bool isRunning(OutputState state)
{
    return state == OutputState::Running || state == OutputState::Paused;
}

} // namespace

OnAirBar::OnAirBar(QWidget* parent) : QWidget(parent), m_remainingTime(new DialogRemainSpace(this))
{
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Preferred);
    QBoxLayout* groups = Build::row(this);
    addRecordGroup(groups);
    m_streamSeparator = Build::add<QFrame>(groups, "lineRecored");
    m_streamSeparator->setFixedSize(2, Build::controlHeight);
    addStreamGroup(groups);
    updateControls();
}

OnAirBar::~OnAirBar()
{
    // The filter uses a sibling that may be destroyed before the button.
    m_recordStop->removeEventFilter(this);
}

void OnAirBar::addRecordGroup(QBoxLayout* groups)
{
    QBoxLayout* group = Build::row(Build::add<QWidget>(groups, "widgetRecoedContainer"), {0, 0, 16, 0}, 8);
    m_hdr = addButton<QCheckBox>(group, "cbOpenHdr", "LAB_OPEN_HDR");
    m_snapshot = addButton<QPushButton>(group, "snapShotButton", "LAB_TIP_SNAPSHOT");
    Look::setClass(m_snapshot, "btnSnapShot");

    // Its place is wide enough for the stop button with the marks of an SD card.
    m_runningRecord = Build::add<QWidget>(group, "innerRecordContainer");
    m_runningRecord->setFixedWidth(syncedRecordStopWidth + 8 + Build::controlHeight);
    QBoxLayout* running = Build::row(m_runningRecord, {}, 8);
    running->addStretch();
    addRecordStopButton(running);
    m_pause = addButton<QCheckBox>(running, "recordPlayPauseCb", "LAB_TIP_PAUSE_PLAYBACK");
    Look::setClass(m_pause, "btnRecordPlayPause");
    Clicks::lockAtFirst(m_pause, 1s);   // it appears in the place of the record button
    Clicks::ignoreSecondClick(m_pause); // it would go on with what was to stay off the record

    m_idleRecord = createIdleTime();
    m_idleRecord->setFixedWidth(syncedRecordStopWidth);
    group->addWidget(m_idleRecord);
    m_record = addButton<QPushButton>(group, "recordFuncBtn", "LAB_RECORD");
    m_more = addButton<QPushButton>(group, "showMoreButton", "LAB_TIP_RECORD_OPTIONS");
    m_menu = new widgetMoreBtnMenu(m_more);

    connect(m_snapshot, &QPushButton::clicked, this, &OnAirBar::snapshotClicked);
    connect(m_record, &QPushButton::clicked, this, &OnAirBar::recordClicked);
    connect(m_recordStop, &QPushButton::clicked, this, &OnAirBar::recordStopClicked);
    connect(m_pause, &QCheckBox::toggled, this, &OnAirBar::recordPauseToggled);
    connect(m_more, &QPushButton::clicked, m_menu, &widgetMoreBtnMenu::popUpBelowParent);
}

// The button has no tool tip, because hovering shows the remaining time in that place.
void OnAirBar::addRecordStopButton(QBoxLayout* row)
{
    m_recordStop = Build::add<QPushButton>(row, "recordStopFuncBtn");
    m_recordStop->setFixedSize(recordStopWidth, Build::controlHeight);
    m_recordStop->setFocusPolicy(Qt::TabFocus);
    m_recordStop->installEventFilter(this);
    Texts::onLanguageChange(this, [this] { m_recordStop->setAccessibleName(uiText("LAB_AV1_STOP_RECORD")); });

    auto* content = Build::add<QWidget>(Build::row(m_recordStop), "hWStop");
    content->setAttribute(Qt::WA_TransparentForMouseEvents);
    QBoxLayout* parts = Build::row(content, {8, 0, 8, 0}, 8);
    addIcon(parts, "imgSd", 20)->hide();
    addIcon(parts, "imgLink", 20)->hide();
    addIcon(parts, "imgPc", 20);
    m_recordTime = new TimeDisplay("labelRecord", content);
    m_recordTime->setObjectName("recordTimerContainer");
    m_recordTime->layout()->setContentsMargins(0, 0, 4, 0); // as far from the square as from the dot
    parts->addWidget(m_recordTime);
    Build::add<QWidget>(parts, "img")->setFixedSize(14, 14);
}

void OnAirBar::addStreamGroup(QBoxLayout* groups)
{
    QBoxLayout* group = Build::row(Build::add<QWidget>(groups, "widgetStreamContainer"), {16, 0, 16, 0}, 8);
    auto* const place = new QGridLayout;
    place->setContentsMargins({});
    group->addLayout(place);
    place->addWidget(m_idleStream = createIdleTime(), 0, 0);
    place->addWidget(m_runningStream = new QWidget, 0, 0);
    Build::keepPlace(m_runningStream);
    QBoxLayout* const running = Build::row(m_runningStream, {}, 8);
    m_light = addButton<QPushButton>(Build::row(Build::add<QWidget>(running, "widgetStreamInfo")),
                                     "btnStreamInfo", "LAB_STREAM_INFO");
    setStreamLight(StreamQuality::Good);

    m_streamTime = new TimeDisplay("labelStream", group->parentWidget());
    m_streamTime->setObjectName("innerStreamContainer");
    m_streamTime->layout()->setContentsMargins(0, 0, 12, 0);
    running->addWidget(m_streamTime);
    m_streamStop = addButton<QPushButton>(group, "streamStopFuncBtn", "LAB_STOP_LIVE");
    m_stream = addButton<QPushButton>(group, "streamFuncBtn", "LAB_START_LIVE");

    connect(m_light, &QPushButton::clicked, this, &OnAirBar::streamInfoClicked);
    connect(m_streamStop, &QPushButton::clicked, this, &OnAirBar::streamStopClicked);
    connect(m_stream, &QPushButton::clicked, this, &OnAirBar::streamClicked);
}

void OnAirBar::showLayout(WindowLayout layout)
{
    const bool voice = layout == WindowLayout::Voice;
    m_hdr->setVisible(!voice && layout != WindowLayout::Dual);
    m_menu->hdrEntry()->setVisible(!m_hdr->isHidden());
    m_snapshot->setVisible(!voice);
    m_streamSeparator->setVisible(!voice);
    m_stream->parentWidget()->setVisible(!voice);
    Texts::bindToolTip(m_record, voice ? "LAB_VOICE_RECORD" : "LAB_RECORD");
}

void OnAirBar::setReady(bool ready)
{
    m_ready = ready;
    updateControls();
}

void OnAirBar::setRecordState(OutputState state)
{
    m_recordState = state;
    const bool paused = state == OutputState::Paused;
    const QSignalBlocker blocker(m_pause);
    m_pause->setChecked(paused);
    Texts::bindToolTip(m_pause, paused ? "LAB_CONTINUE" : "LAB_TIP_PAUSE_PLAYBACK");
    for (QLabel* part : m_recordStop->findChildren<QLabel*>()) Look::setStyleProperty(part, "paused", paused);
    updateControls();
}

void OnAirBar::showCardSync(bool on, const QMap<QString, int>& remainingSeconds)
{
    m_remainingTime->setRemainSdTime(on ? remainingSeconds : QMap<QString, int>());
    for (const char* icon : {"imgSd", "imgLink"}) m_recordStop->findChild<QLabel*>(icon)->setVisible(on);
    m_recordStop->setFixedWidth(on ? syncedRecordStopWidth : recordStopWidth);
}

void OnAirBar::setStreamState(OutputState state)
{
    m_streamState = state;
    updateControls();
}

void OnAirBar::updateRecordTime(qint64 milliseconds)
{
    m_recordTime->setTime(milliseconds);
}

void OnAirBar::updateStreamTime(qint64 milliseconds)
{
    m_streamTime->setTime(milliseconds);
}

void OnAirBar::setStreamLight(StreamQuality quality)
{
    const char* const classes[] = {"GreenLight", "YellowLight", "RedLight"};
    Look::setClass(m_light, classes[int(quality)]);
}

void OnAirBar::setRemainingRecordTime(int seconds)
{
    m_remainingSeconds = seconds;
    m_remainingTime->setRemainPcTime(seconds);
}

// While an output starts or stops, its start button is shown disabled.
void OnAirBar::updateControls()
{
    m_snapshot->setEnabled(m_ready);

    m_idleRecord->setHidden(isRunning(m_recordState));
    m_runningRecord->setVisible(isRunning(m_recordState));
    m_record->setHidden(isRunning(m_recordState));
    m_record->setEnabled(m_ready && m_recordState == OutputState::Idle);
    m_more->setEnabled(m_ready && m_recordState == OutputState::Idle);

    m_idleStream->setHidden(isRunning(m_streamState));
    m_runningStream->setVisible(isRunning(m_streamState));
    m_streamStop->setVisible(isRunning(m_streamState));
    m_stream->setHidden(isRunning(m_streamState));
    m_stream->setEnabled(m_ready && m_streamState == OutputState::Idle);
}

bool OnAirBar::eventFilter(QObject* watched, QEvent* event)
{
    if (event->type() == QEvent::Enter && m_remainingSeconds > 0) {
        // Right-aligned, so that it stays on the screen when the window is maximized.
        m_remainingTime->adjustSize();
        m_remainingTime->move(m_recordStop->mapToGlobal(
            QPoint(m_recordStop->width() - m_remainingTime->width(), m_recordStop->height() + popupGap)));
        m_remainingTime->show();
    } else if (event->type() == QEvent::Leave || event->type() == QEvent::Hide) {
        m_remainingTime->hide();
    }
    return QWidget::eventFilter(watched, event);
}
