// A combo box whose list opens directly below it.
#pragma once
#include "platform/api.h"
#include <QComboBox>

class VC_API BYCombobox : public QComboBox {
    Q_OBJECT
public:
    explicit BYCombobox(QWidget* parent = nullptr);
};
