// Shows the action log live. It collects lines from the start, also while hidden, and keeps the latest 5,000.
#pragma once
#include "service/Halvorin/Ui/CompanionDialog.h"
#include <QTimer>

class DevLogWindow : public CompanionDialog {
    Q_OBJECT
public:
    DevLogWindow();

    // Cheap enough for every request: text is laid out in batches, and only while the window is visible.
    void appendLog(const QString& message);
    void clearLog();

protected:
    void showEvent(QShowEvent* event) override;

private:
    void flush();

    QPlainTextEdit* m_view;
    QStringList m_pending;
    QTimer m_flushTimer;
};
