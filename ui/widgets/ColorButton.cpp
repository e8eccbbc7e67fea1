#include "ui/widgets/ColorButton.h"
#include "ui/DialogFrame.h"
#include "ui/Texts.h"
#include <QColorDialog>
#include <QPainter>

namespace {

QColor darker(const QColor& color, int amount)
{
    const auto lower = [&](int channel) { return std::max(0, channel - amount); };
    return {lower(color.red()), lower(color.green()), lower(color.blue())};
}

QColor grey(int level)
{
    return {level, level, level};
}

} // namespace

ColorButton::ColorButton(QWidget* parent) : QPushButton(parent)
{
    setAutoDefault(false);
    setAttribute(Qt::WA_Hover);
    connect(this, &QPushButton::clicked, this, &ColorButton::chooseColor);
}

void ColorButton::setColor(const QColor& color)
{
    if (!color.isValid() || color.rgb() == m_color.rgb()) return;
    m_color = color;
    update();
    emit colorChanged(color);
}

void ColorButton::chooseColor()
{
    auto* dialog = new QColorDialog(m_color, this);
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    connect(dialog, &QColorDialog::colorSelected, this, &ColorButton::setColor);
    // In some languages, Qt's text is much wider than the colours above it.
    for (auto* button : dialog->findChildren<QPushButton*>())
        if (button->text() == QColorDialog::tr("&Add to Custom Colors"))
            button->setText(uiText("LAB_ADD_CUSTOM_COLOR"));
    DialogFrame::addTo(*dialog);
    dialog->open();
}

void ColorButton::paintEvent(QPaintEvent*)
{
    const auto [fill, border] = [&]() -> std::pair<QColor, QColor> {
        if (!isEnabled()) return {grey(50), grey(100)};
        if (isDown()) return {darker(m_color, 50), grey(200)};
        if (underMouse()) return {darker(m_color, 30), grey(255)};
        return {m_color, grey(220)};
    }();
    QPainter painter(this);
    painter.setPen(border);
    painter.setBrush(fill);
    painter.drawRect(rect().adjusted(0, 0, -1, -1));
}
