// One-line notices that disappear by themselves and never take the keyboard focus. The owner sets the text,
// moves the toast to its place (in screen coordinates) and shows it. Both are 60 high and at least 439 wide.
#pragma once
#include "platform/api.h"
#include <QDialog>
#include <QTimer>

class QLabel;

class VC_API Toast : public QDialog {
    Q_OBJECT
public:
    // Widens the toast to fit its labels.
    void updateSize();

protected:
    // `freeWidth` is the text width that fits without widening.
    Toast(int durationMs, int freeWidth, QWidget* parent);
    QLabel* addLabel(const QString& objectName);
    // Shows the toast in place of the window's other one, and restarts its time.
    void popUp();

private:
    QWidget* m_inner;
    int m_freeWidth;
    QTimer m_hideTimer;
};

// Hides 5.5 s after the last showToast().
class VC_API DialogToast : public Toast {
    Q_OBJECT
public:
    explicit DialogToast(QWidget* parent = nullptr);
    void setDesText(const QString& text);
    // The caller chooses `nId` to name what the toast is about.
    void showToast(int nId = 0);
    // Hides the toast if it still shows this id.
    void hideToast(int nId);

private:
    QLabel* m_label;
    int m_nToastId = 0;
};

// Names the folder in which a snapshot or recording was saved. Hides 5.1 s after the last showToast().
class VC_API DialogMsgForSnapshot : public Toast {
    Q_OBJECT
public:
    explicit DialogMsgForSnapshot(QWidget* parent = nullptr);
    void setPath(const QString& path);
    void showToast();

private:
    QLabel* m_path;
};
