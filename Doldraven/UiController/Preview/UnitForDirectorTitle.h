// The strip above the two screens of director mode. It names them, each over the middle of its half, and has
// the transition button between them.
#pragma once
#include <QDeadlineTimer>
#include <QWidget>

class UnitForDirectorTitle : public QWidget {
    Q_OBJECT
public:
    explicit UnitForDirectorTitle(QWidget* parent = nullptr);

signals:
    void transitionClicked();

private:
    QDeadlineTimer m_secondClick; // of a double click, which would take the scene off air again
};
