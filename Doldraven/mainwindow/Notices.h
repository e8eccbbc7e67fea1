// The main window's own messages. None of them blocks its caller.
#pragma once
#include "ui/Desktop.h"
#include <QPointer>
#include <QTimer>

class DialogToast;
class MessageDialog;
class QWidget;

class Notices : public QObject {
    Q_OBJECT
public:
    // Toasts appear at the bottom of `previewArea`.
    explicit Notices(QWidget& previewArea);

    // `code` is the default audio graph's. A microphone that arrives soon prevents the message that there is
    // none, and a later one closes it.
    void showMicrophoneProblem(int code);

    void showSceneUnavailable();
    void showSettingsRestored();

    // The caller chooses `type` to name the subject; a toast is hidden only by its own type.
    void showToast(int type, const QString& text);
    void hideToast(int type);

private:
    void announceMicrophone(std::chrono::seconds wait, const QString& text, const QString& advice = {});
    void openMicrophoneMessage();

    QWidget& m_previewArea;
    QTimer m_microphoneTimer;
    QString m_microphoneText, m_microphoneAdvice;
    QPointer<MessageDialog> m_microphoneMessage;
    DialogToast* m_toast;
    std::unique_ptr<Desktop::Announcement> m_announcement;
};
