// The stack of notification balloons in the bottom-right corner of the screen, the newest on top. It shows
// the messages of MessageManager, is visible only while it holds a balloon, and never takes the focus.
#pragma once
#include "Doldraven/UiController/Notices/DialogBalloonMsg.h"
#include <QDialog>

class QListWidget;

class DialogMessageControl : public QDialog {
    Q_OBJECT

public:
    // It appears on the screen of `mainWindow`, also while that is minimized.
    explicit DialogMessageControl(const QWidget& mainWindow);

    void receiveMessageAdd(const MESSAGE_INFO_ID& message);
    void receiveAutoFramingMessageAdd(bool isRunning);

signals:
    // From the balloons.
    void implementNotification(const MESSAGE_INFO_ID& message);
    void autoEnableAiNs(bool enable);
    void settingsRequested();

private:
    void add(DialogBalloonMsg::Kind kind, const MESSAGE_INFO_ID& message);
    void remove(const DialogBalloonMsg* balloon);
    DialogBalloonMsg* balloonAt(int row) const;
    DialogBalloonMsg* find(DialogBalloonMsg::Kind kind) const;
    void reSize();

    const QWidget& m_mainWindow;
    QListWidget* m_list;
};
