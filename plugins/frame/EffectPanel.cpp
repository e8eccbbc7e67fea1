#include "plugins/frame/EffectPanel.h"
#include "ui/Build.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include <QCheckBox>
#include <QLabel>
#include <QLocale>
#include <QPushButton>
#include <QScrollArea>
#include <QSlider>

using Build::add;

namespace {

QLabel* addText(QBoxLayout* layout, const QString& objectName, const char* cssClass, const char* textId)
{
    auto* label = add<QLabel>(layout, objectName, cssClass);
    label->setWordWrap(true);
    Texts::bind(label, textId);
    return label;
}

QString textOf(const EffectValue::Slider& slider, double value)
{
    const QLocale locale = [] {
        QLocale chosen(Texts::language());
        chosen.setNumberOptions(QLocale::OmitGroupSeparator);
        return chosen;
    }();
    const QString number =
        slider.inHundredths ? locale.toString(value / 100, 'f', 2) : locale.toString(value);
    return *slider.unit ? number + ' ' + slider.unit : number;
}

} // namespace

EffectPanel::EffectPanel(const char* titleId, const char* descriptionId)
{
    setObjectName("effectFilterWidget");
    setAttribute(Qt::WA_StyledBackground);
    setMinimumWidth(260);
    QVBoxLayout* page = Build::column(this);

    QVBoxLayout* head = Build::column(add<QWidget>(page, "titleBar"), {16, 12, 16, 12}, 4);
    QHBoxLayout* titleRow = Build::row(add<QWidget>(head, "widgetTitle"), {}, 8);
    titleRow->setStretchFactor(addText(titleRow, "titleLabel", "effectTitle", titleId), 1);
    m_restore = add<QPushButton>(titleRow, "restoreButton", "groupBtn");
    m_restore->setIcon(Look::icon("ic_default"));
    m_restore->setIconSize({20, 20});
    m_restore->setFixedSize(32, 32);
    m_restore->setFocusPolicy(Qt::TabFocus);
    Texts::bindToolTip(m_restore, "LAB_RESTORE_DEFAULT");
    addText(head, "description", "effectDescription", descriptionId);
    add<QFrame>(page, "line", "effectLine")->setFixedHeight(1);

    auto* scroll = add<QScrollArea>(page, "scrollArea");
    page->setStretchFactor(scroll, 1);
    scroll->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    scroll->setWidgetResizable(true);
    scroll->setFocusPolicy(Qt::NoFocus);
    auto* contents = new QWidget;
    Look::setClass(contents, "Hex272727");
    scroll->setWidget(contents);
    m_controls = Build::column(contents, {16, 16, 16, 16}, 16);
    m_controls->addStretch();
}

void EffectPanel::addSwitch(const EffectValue& row, const char* labelId)
{
    auto* control = new QWidget;
    QHBoxLayout* layout = Build::row(control, {}, 8);
    layout->setStretchFactor(addText(layout, {}, "effectLabel", labelId), 1);
    auto* box = add<QCheckBox>(layout, row.key + QStringLiteral("Switch"), "1");
    box->setFocusPolicy(Qt::TabFocus);
    Texts::onLanguageChange(box, [box, labelId] { box->setAccessibleName(uiText(labelId)); });

    connect(box, &QCheckBox::toggled, this, [this, &row](bool on) { emit valueEdited(row.key, on); });
    addControl(control,
               [box, &row](const EffectValues& values) { box->setChecked(values[row.key].toBool()); });
}

QWidget* EffectPanel::addSlider(const EffectValue& row)
{
    auto* control = new QWidget;
    QVBoxLayout* layout = Build::column(control, {}, 4);
    QHBoxLayout* caption = Build::row(add<QWidget>(layout, {}), {}, 8);
    caption->setStretchFactor(addText(caption, {}, "effectLabel", row.slider.labelId), 1);
    auto* level = add<QLabel>(caption, row.key + QStringLiteral("Level"), "effectDescription");

    const double scale = row.slider.positionsPerUnit;
    auto* slider = add<QSlider>(layout, row.key + QStringLiteral("Slider"));
    slider->setOrientation(Qt::Horizontal);
    slider->setMinimumHeight(24);
    slider->setRange(qRound(row.min * scale), qRound(row.max * scale));
    slider->setSingleStep(row.slider.step);
    slider->setPageStep(10 * row.slider.step);
    Texts::onLanguageChange(slider, [=, &row] {
        slider->setAccessibleName(uiText(row.slider.labelId));
        level->setText(textOf(row.slider, slider->value() / scale));
    });

    connect(slider, &QSlider::valueChanged, this,
            [this, &row, scale](int position) { emit valueEdited(row.key, position / scale); });
    addControl(control, [=, &row](const EffectValues& values) {
        control->setEnabled(values.isOn());
        slider->setValue(qRound(values[row.key].toDouble() * scale));
        level->setText(textOf(row.slider, values[row.key].toDouble()));
    });
    return control;
}

void EffectPanel::addControl(QWidget* control, std::function<void(const EffectValues&)> show)
{
    m_controls->insertWidget(m_controls->count() - 1, control);
    m_views << std::move(show);
}

void EffectPanel::showValues(const EffectValues& values)
{
    const QSignalBlocker blocker(this);
    for (const auto& show : m_views) show(values);
}
