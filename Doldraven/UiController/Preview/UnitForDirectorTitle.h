// The strip above the two screens of director mode. It says which is on air, each over the middle of its
// half, and has the transition button between them.
#pragma once
#include <QDeadlineTimer>
#include <QWidget>

class QLabel;

class UnitForDirectorTitle : public QWidget {
    Q_OBJECT
public:
    explicit UnitForDirectorTitle(QWidget* parent = nullptr);
    // Whether both screens show the scene on air.
    void setEditsProgram(bool editsProgram);

signals:
    void transitionClicked();

private:
    QLabel* m_editTitle;
    QDeadlineTimer m_secondClick; // of a double click, which would take the scene off air again
};
