#include "ui/widgets/DbWidget.h"
#include "ui/Build.h"
#include <QLabel>

DbWidget::DbWidget(QWidget* parent)
    : QDialog(parent,
              Qt::Tool | Qt::FramelessWindowHint | Qt::NoDropShadowWindowHint | Qt::WindowDoesNotAcceptFocus)
{
    setObjectName("DbWidget");
    setAttribute(Qt::WA_ShowWithoutActivating);
    setFixedSize(60, 30);
    m_label = Build::add<QLabel>(Build::column(Build::add<QWidget>(Build::column(this), "vW", "popupFrame")),
                                 "label");
    m_label->setAlignment(Qt::AlignCenter);
}

void DbWidget::setText(const QString& text)
{
    m_label->setText(text);
}
