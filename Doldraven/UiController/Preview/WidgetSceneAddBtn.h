// The tile at the end of the scene strip that adds a scene. It has the size of a scene row.
#pragma once
#include <QWidget>

class WidgetSceneAddBtn : public QWidget {
    Q_OBJECT
public:
    explicit WidgetSceneAddBtn(QWidget* parent = nullptr);
    QSize sizeHint() const override;

signals:
    void addBtnClick();
};
