// The strip above the two screens of director mode. It names them, each over the middle of its half, and has
// the transition button between them.
#pragma once
#include <QWidget>

class UnitForDirectorTitle : public QWidget {
    Q_OBJECT
public:
    explicit UnitForDirectorTitle(QWidget* parent = nullptr);

signals:
    void transitionClicked();
};
