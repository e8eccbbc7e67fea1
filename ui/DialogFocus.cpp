#include "ui/DialogFocus.h"
#include <QApplication>
#include <QWidget>
#include <QWindow>

static void handToDialog(const QWindow* focused)
{
    QWidget* const dialog = QApplication::activeModalWidget();
    if (!dialog || !focused) return;
    for (const QWidget* blocked = dialog->parentWidget(); blocked; blocked = blocked->parentWidget())
        if (blocked->windowHandle() == focused) return dialog->activateWindow();
}

void keepKeyboardInDialogs()
{
    QObject::connect(qApp, &QGuiApplication::focusWindowChanged, handToDialog);
}
