// The main window's toasts.
#pragma once
#include "ui/Desktop.h"

class DialogToast;
class QWidget;

// What a toast is about
enum ToastType { ZoomToast = 1, RepairToast = 3, OccupiedToast = 7, ShareToast, WindowToast };

class Notices {
public:
    // Toasts appear at the bottom of `previewArea`.
    explicit Notices(QWidget& previewArea);

    void showToast(int type, const QString& text);
    void hideToast(int type); // unless it shows another type by now

private:
    QWidget& m_previewArea;
    DialogToast* m_toast;
    std::unique_ptr<Desktop::Announcement> m_announcement;
};
