#include "Doldraven/UiController/Sources/PanelWidgets.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include <QBoxLayout>
#include <QDialog>
#include <QPainter>

PictureLabel::PictureLabel(QWidget* parent) : QLabel(parent)
{
    setObjectName("sourcePreview");
    setAlignment(Qt::AlignCenter);
    setWordWrap(true);
    setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Ignored);
    setMinimumHeight(80);
}

void PictureLabel::setImage(const QImage& image)
{
    m_image = image;
    update();
}

void PictureLabel::paintEvent(QPaintEvent* event)
{
    QLabel::paintEvent(event);
    if (m_image.isNull()) return;
    const QSize room = (size() - QSize(16, 16)) * devicePixelRatio();
    QImage shown =
        m_image.scaled(room.boundedTo(m_image.size()), Qt::KeepAspectRatio, Qt::SmoothTransformation);
    shown.setDevicePixelRatio(devicePixelRatio());
    const QSize spare = size() - shown.deviceIndependentSize().toSize();
    QPainter(this).drawImage(spare.width() / 2, spare.height() / 2, shown);
}

namespace PanelWidgets {

void openAndDelete(QDialog* dialog)
{
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    dialog->open();
}

void addField(QBoxLayout* layout, const QString& nameId, QWidget* field, int stretch)
{
    auto* name = new QLabel;
    Look::setClass(name, "fieldName");
    Texts::bind(name, nameId);
    name->setBuddy(field);
    if (field->sizePolicy().verticalPolicy() == QSizePolicy::Fixed) field->setFixedHeight(controlHeight);

    auto* column = new QVBoxLayout;
    column->setSpacing(6);
    column->addWidget(name);
    column->addWidget(field);
    layout->addLayout(column, stretch);
}

QString sizeText(QSize size)
{
    return QStringLiteral("%1 × %2").arg(size.width()).arg(size.height());
}

QString modeText(QSize size, double fps)
{
    return uiText("LAB_SOURCE_SIZE_AND_RATE").arg(sizeText(size)).arg(qRound(fps * 100) / 100.0);
}

double framesPerSecond(QSize frameRate)
{
    return frameRate.isEmpty() ? 0 : double(frameRate.width()) / frameRate.height();
}

} // namespace PanelWidgets
