// The frame of a window without system decoration: a title bar with the window buttons, and handles along
// the edges. The window manager does the moving, resizing and maximising.
#pragma once
#include <QWidget>

class QPushButton;
class QVBoxLayout;

class WindowFrame : public QWidget {
    Q_OBJECT
public:
    // Controls `window`, which should make this its central widget.
    explicit WindowFrame(QWidget* window);

    // Takes the widgets below the title bar.
    QVBoxLayout* contentLayout() const { return m_content; }

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    QWidget* createTitleBar();
    void showWindowState();

    QVBoxLayout* m_content;
    QWidget* m_titleBar;
    QPushButton* m_maximize;
    QPushButton* m_restore;
    QList<QWidget*> m_handles;
};
