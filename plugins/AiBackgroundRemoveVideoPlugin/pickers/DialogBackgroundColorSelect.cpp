#include "plugins/AiBackgroundRemoveVideoPlugin/pickers/DialogBackgroundColorSelect.h"
#include "ui/AutoLogger.h"
#include "ui/Build.h"
#include "ui/Texts.h"
#include <QFormLayout>
#include <QLabel>
#include <QPushButton>
#include <QSlider>
#include <QSpinBox>

using Build::add;

DialogBackgroundColorSelect::DialogBackgroundColorSelect(const QString& picturePath, QWidget* parent)
    : DialogBackgroundColorSelect(new WidgetImg(picturePath), parent)
{
}

DialogBackgroundColorSelect::DialogBackgroundColorSelect(WidgetImg* view, QWidget* parent)
    : PictureDialog(view, parent), m_imageWidget(view)
{
    const AutoLogger trace("DialogBackgroundColorSelect::DialogBackgroundColorSelect");
    resize(560, 640);
    setTitleId("LAB_CAM_SETTING_TITLE");

    auto* form = Build::layOut<QFormLayout>(add<QWidget>(content(), "vWToolWidget"), {16, 16, 16, 16}, 8);
    form->setHorizontalSpacing(16);
    auto* note = new QLabel;
    note->setProperty("cssClass", "effectDescription");
    note->setWordWrap(true);
    Texts::bind(note, "LAB_HUE_RANGE_I");
    form->addRow(note);
    addBound(&ColorRange::minHue, "minHue", "LAB_GREEN_RANGE_MIN", form);
    addBound(&ColorRange::maxHue, "maxHue", "LAB_GREEN_RANGE_MAX", form);
    addBound(&ColorRange::minSaturation, "minSat", "LAB_SATURATION_MIN", form);
    addBound(&ColorRange::minValue, "minValue", "LAB_BRIGHTNESS_MIN", form);
    setRange({});

    connect(addButton("btnDone", "LAB_BTN_DONE", Primary), &QPushButton::clicked, this, &QDialog::accept);
    connect(addButton("btnCancel", "LAB_CANCEL"), &QPushButton::clicked, this, &QDialog::reject);
}

void DialogBackgroundColorSelect::addBound(float ColorRange::*value, const QString& name, const char* textId,
                                           QFormLayout* form)
{
    auto* label = new QLabel;
    label->setProperty("cssClass", "fieldName");
    Texts::bind(label, textId);

    auto* field = new QWidget;
    QHBoxLayout* row = Build::row(field, {}, 16);
    auto* slider = add<QSlider>(row, name + "Slider");
    slider->setOrientation(Qt::Horizontal);
    slider->setSingleStep(10);
    slider->setPageStep(100);
    auto* number = add<QSpinBox>(row, name + "SpinBox");
    number->setFixedSize(60, 32);
    number->setAlignment(Qt::AlignCenter);
    // One end of the hues stops at the other, also while a number is typed.
    number->setKeyboardTracking(false);
    form->addRow(label, field);

    for (QWidget* control : std::initializer_list<QWidget*>{slider, number})
        Texts::onLanguageChange(control, [=] { control->setAccessibleName(uiText(textId)); });
    slider->setRange(0, 1000);
    number->setRange(0, 1000);
    connect(slider, &QSlider::valueChanged, this, [=, this](int position) { onEdited(value, position); });
    connect(number, &QSpinBox::valueChanged, this, [=, this](int entered) { onEdited(value, entered); });
    m_bounds << Bound{value, slider, number};
}

void DialogBackgroundColorSelect::onEdited(float ColorRange::*value, int thousandths)
{
    ColorRange range = m_imageWidget->range();
    range.*value = thousandths / 1000.f;
    // One end of the hues stops at the other.
    if (value == &ColorRange::minHue) range.minHue = std::min(range.minHue, range.maxHue);
    if (value == &ColorRange::maxHue) range.maxHue = std::max(range.minHue, range.maxHue);
    setRange(range);
}

void DialogBackgroundColorSelect::setRange(const ColorRange& range)
{
    m_imageWidget->setRange(range);
    for (const Bound& bound : m_bounds) {
        const QSignalBlocker sliderBlocker(bound.slider), numberBlocker(bound.number);
        bound.slider->setValue(qRound(range.*bound.value * 1000));
        bound.number->setValue(bound.slider->value());
    }
}

void DialogBackgroundColorSelect::setMaxHue(float maxHue)
{
    ColorRange range = m_imageWidget->range();
    range.maxHue = maxHue;
    setRange(range);
}

void DialogBackgroundColorSelect::setMinHsv(float hue, float saturation, float value)
{
    setRange({hue, saturation, value, m_imageWidget->range().maxHue});
}

void DialogBackgroundColorSelect::getMaxHue(float& maxHue) const
{
    maxHue = m_imageWidget->range().maxHue;
}

void DialogBackgroundColorSelect::getMinHsv(float& hue, float& saturation, float& value) const
{
    const ColorRange& range = m_imageWidget->range();
    hue = range.minHue;
    saturation = range.minSaturation;
    value = range.minValue;
}
