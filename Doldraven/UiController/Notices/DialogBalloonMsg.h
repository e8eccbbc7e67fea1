// One notification: a row of DialogMessageControl. It asks for its removal after ten seconds or an answer.
#pragma once
#include "Doldraven/Util/Settings/MessageInfo.h"
#include <QTimer>
#include <QWidget>

class QBoxLayout;
class QLabel;
class QPushButton;

class DialogBalloonMsg : public QWidget {
    Q_OBJECT

public:
    enum Kind {
        Reminder = 0,
        AutoFraming = 1,    // MESSAGE_INFO::isOn says whether it runs
        DebugRecording = 2, // stays until it is answered
        NoiseAlert = 3,
    };

    DialogBalloonMsg(Kind kind, const MESSAGE_INFO_ID& message, QWidget* parent = nullptr);

    Kind getMsgType() const { return m_kind; }

signals:
    void closeNotificationEvent();
    void implementNotification(const MESSAGE_INFO_ID& message); // "Install" on a reminder
    void autoEnableAiNs(bool enable);
    void settingsRequested();

protected:
    void showEvent(QShowEvent* event) override;

private:
    void createReminder();
    void createAutoFraming();
    void createDebugRecording();
    void createNoiseAlert();
    QPushButton* addButton(const char* name, const char* textId, const char* cssClass = "normalBtn");

    const Kind m_kind;
    const MESSAGE_INFO_ID m_message;
    QLabel* m_icon;
    QLabel* m_title;
    QLabel* m_content;
    QBoxLayout* m_texts;
    QBoxLayout* m_buttons;
    QTimer m_closeTimer;
};
