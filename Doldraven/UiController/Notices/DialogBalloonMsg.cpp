#include "Doldraven/UiController/Notices/DialogBalloonMsg.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "ui/Build.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include <QCheckBox>
#include <QLabel>
#include <QPushButton>

using namespace std::chrono_literals;

namespace {

constexpr QSize iconSize(50, 50);

GlobalSettingController& settings()
{
    return *GlobalSettingController::getInstance();
}

QString reminderTitle(const MESSAGE_INFO& info)
{
    QString title = uiText(info.contentText);
    if (info.contentText == "LAB_NOTIFICATION_NEW_VERSION")
        return title.replace("{0}", info.deviceProductName).replace("{1}", info.versionText);
    if (info.contentText == "LAB_NOTIFICATION_SW_VERSION_CAN_UP_TO_DATE")
        return title.replace("{0}", info.versionText);
    return title;
}

} // namespace

DialogBalloonMsg::DialogBalloonMsg(Kind kind, const MESSAGE_INFO_ID& message, QWidget* parent)
    : QWidget(parent), m_kind(kind), m_message(message)
{
    setObjectName("DialogBalloonMsg");
    auto* card = Build::row(Build::add<QWidget>(Build::column(this), "balloonCard"), {24, 8, 8, 20}, 0);
    m_icon = Build::add<QLabel>(card, "balloonIcon");
    m_icon->setContentsMargins(0, 20, 20, 0);
    m_icon->setAlignment(Qt::AlignTop);

    auto* right = Build::column(Build::add<QWidget>(card, "balloonBody"));
    card->setStretch(1, 1);
    const bool isAlert = kind == NoiseAlert;
    auto* corner =
        Build::add<QPushButton>(right, isAlert ? "btnSetting" : "btnQuit", isAlert ? nullptr : "Xbtn00");
    corner->setFixedSize(24, 24);
    right->setAlignment(corner, Qt::AlignRight);
    Texts::bindToolTip(corner, isAlert ? "LAB_BALLOON_SETTINGS" : "LAB_CLOSE");
    connect(corner, &QPushButton::clicked, this,
            isAlert ? &DialogBalloonMsg::settingsRequested : &DialogBalloonMsg::closeNotificationEvent);

    m_texts = Build::column(Build::add<QWidget>(right, "balloonTexts"), {0, 0, 16, 0}, 6);
    m_title = Build::add<QLabel>(m_texts, "balloonTitle");
    m_content = Build::add<QLabel>(m_texts, "balloonContent");
    for (QLabel* label : {m_title, m_content}) {
        label->setTextFormat(Qt::PlainText);
        label->setWordWrap(true);
    }
    right->addStretch();
    m_buttons = Build::row(Build::add<QWidget>(right, "balloonButtons"), {0, 0, 12, 0}, 16);
    m_buttons->addStretch();

    m_closeTimer.setSingleShot(true);
    m_closeTimer.setInterval(10s);
    connect(&m_closeTimer, &QTimer::timeout, this, &DialogBalloonMsg::closeNotificationEvent);

    constexpr void (DialogBalloonMsg::*createPage[])() = {
        &DialogBalloonMsg::createReminder, &DialogBalloonMsg::createAutoFraming,
        &DialogBalloonMsg::createDebugRecording, &DialogBalloonMsg::createNoiseAlert};
    (this->*createPage[kind])();
}

void DialogBalloonMsg::showEvent(QShowEvent*)
{
    if (m_kind != DebugRecording) m_closeTimer.start();
}

// Every button is an answer, and ends the balloon.
QPushButton* DialogBalloonMsg::addButton(const char* name, const char* textId, const char* cssClass)
{
    QPushButton* const button = Build::addButton(m_buttons, name, textId, cssClass);
    button->setMinimumWidth(110);
    connect(button, &QPushButton::clicked, this, &DialogBalloonMsg::closeNotificationEvent);
    return button;
}

void DialogBalloonMsg::createReminder()
{
    m_icon->setPixmap(Look::icon("img_balloon_update").pixmap(iconSize));
    Texts::onLanguageChange(this, [this] { m_title->setText(reminderTitle(m_message.info)); });
    m_content->setText(m_message.info.raisedTime.toString("yyyy/MM/dd"));

    auto* notToday = Build::add<QCheckBox>(m_texts, "checkBox");
    Texts::bind(notToday, "LAB_DONT_REMINDER");
    connect(notToday, &QCheckBox::toggled, this,
            [this](bool checked) { settings().addMessageForBalloon(m_message.info, !checked); });

    connect(addButton("btnPreset", "LAB_INSTALL", "redBtn"), &QPushButton::clicked, this, [this, notToday] {
        if (notToday->isChecked())
            settings().setResourceMsgAllowTime(
                QDate::currentDate().addDays(1).startOfDay().toMSecsSinceEpoch());
        emit implementNotification(m_message);
    });
    addButton("btnCancel", "LAB_IGNORE");
}

void DialogBalloonMsg::createAutoFraming()
{
    const bool running = m_message.info.isOn;
    m_icon->setPixmap(Look::icon(running ? "ic_ai_autoframing" : "ic_ai_autoframing_pause").pixmap(iconSize));
    Texts::bind(m_title, running ? "LAB_GESTURED_DETECT__RESTART_AUTO_FRAMING"
                                 : "LAB_GESTURED_DETECT__PAUSE_AUTO_FRAMING");
}

void DialogBalloonMsg::createDebugRecording()
{
    m_icon->setPixmap(Look::icon("img_balloon_debug").pixmap(iconSize));
    Texts::bind(m_title, "LAB_REPORDUCE_PROBLEM");
    Texts::bind(m_content, "LAB_DEBUG_INFO_BALLOON");
    addButton("btnStopRecord", "LAB_STOP_RECORD");
}

void DialogBalloonMsg::createNoiseAlert()
{
    m_icon->setPixmap(Look::icon("img_balloon_noise").pixmap(iconSize));
    Texts::bind(m_title, "LAB_NOISE_ALERT");
    Texts::bind(m_content, "LAB_NOISE_REDUCTION_OR_NOT");
    connect(addButton("btnEnableNs", "LAB_OK", "redBtn"), &QPushButton::clicked, this, [this] {
        settings().setEnableAiNs(true);
        emit autoEnableAiNs(true);
    });
    addButton("btnCurrentNoNotify", "LAB_BTN_CANCEL");
    // Whatever the answer, or without one, the user is not asked again in this run.
    connect(this, &DialogBalloonMsg::closeNotificationEvent, this,
            [] { settings().setCurrentNoiseNotify(false); });
}
