// A combo box whose list opens directly below it. The wheel scrolls the page and never changes the choice.
#pragma once
#include "platform/api.h"
#include <QComboBox>

class VC_API BYCombobox : public QComboBox {
    Q_OBJECT
public:
    explicit BYCombobox(QWidget* parent = nullptr);

protected:
    void wheelEvent(QWheelEvent* event) override;
};
