#include "Doldraven/UiController/Preview/noDeviceMsgWidget.h"
#include "ui/Texts.h"
#include <QLabel>
#include <QVBoxLayout>

noDeviceMsgWidget::noDeviceMsgWidget(QWidget* parent) : QWidget(parent), m_message(new QLabel(this))
{
    m_message->setObjectName("noDeviceMessage");
    m_message->setAlignment(Qt::AlignCenter);
    m_message->setWordWrap(true);
    (new QVBoxLayout(this))->addWidget(m_message);
    setDetecting(true);
}

void noDeviceMsgWidget::setDetecting(bool detecting)
{
    Texts::bind(m_message, detecting ? "LAB_DETECTING_DEVICES" : "LAB_NO_DEVICE_FOUND");
}
