// The small popup that shows a level in dB beside a volume slider. Its owner places, shows and hides it.
#pragma once
#include "platform/api.h"
#include <QDialog>

class QLabel;

class VC_API DbWidget : public QDialog {
    Q_OBJECT
public:
    explicit DbWidget(QWidget* parent = nullptr);
    void setText(const QString& text);

private:
    QLabel* m_label;
};
