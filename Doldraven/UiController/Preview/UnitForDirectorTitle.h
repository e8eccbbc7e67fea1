// The strip above the two screens of director mode. Over each it says whether the screen is for editing or
// shows what is on air, and it has the transition button between them.
#pragma once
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
};
