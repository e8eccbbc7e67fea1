// The main window's own messages. None of them blocks its caller.
#pragma once
#include "ui/Desktop.h"
#include <QObject>

class DialogToast;
class QWidget;

// What a toast is about.
enum ToastType { ZoomToast = 1, RepairToast = 3, OccupiedToast = 7, ShareToast, WindowToast };

class Notices : public QObject {
    Q_OBJECT
public:
    // Toasts appear at the bottom of `previewArea`.
    explicit Notices(QWidget& previewArea);

    void showSceneUnavailable();
    void showSettingsRestored();

    // A toast is hidden only by its own type.
    void showToast(int type, const QString& text);
    void hideToast(int type);

private:
    QWidget& m_previewArea;
    DialogToast* m_toast;
    std::unique_ptr<Desktop::Announcement> m_announcement;
};
