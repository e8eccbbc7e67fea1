// Shows a message that nobody asked for, such as an error on air. It neither locks the window nor takes the
// keyboard, and it stays in sight: above a window that fills the screen, and beside an open dialog. An open
// menu is left alone until the user has closed it. MessageDialog::showWithoutInterrupting() uses it.
#pragma once
#include <QTimer>

class FramelessDialog;

class QuietWindow : public QObject {
public:
    explicit QuietWindow(FramelessDialog& dialog);
    void show();

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    FramelessDialog& m_dialog;
    QTimer m_menuTimer;
};
