#include "plugins/camera/CameraControl.h"
#include "ui/Build.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include "ui/widgets/BYCombobox.h"
#include <QCheckBox>
#include <QLabel>
#include <QPainter>
#include <QSlider>
#include <QStyle>

using Build::add;
using Build::addText;

namespace {

// A mark below each position of a slider with few of them.
class SliderMarks : public QWidget {
public:
    explicit SliderMarks(const QSlider& slider) : m_slider(slider) { setFixedHeight(4); }

protected:
    void paintEvent(QPaintEvent*) override
    {
        constexpr int HandleWidth = 12, MarkWidth = 3;
        const int steps = (m_slider.maximum() - m_slider.minimum()) / m_slider.singleStep();
        QPainter painter(this);
        for (int step = 0; step <= steps; ++step) {
            const int left = QStyle::sliderPositionFromValue(0, steps, step, width() - HandleWidth);
            painter.fillRect(left + (HandleWidth - MarkWidth) / 2, 0, MarkWidth, height(),
                             Look::color("edge"));
        }
    }

private:
    const QSlider& m_slider;
};

} // namespace

EffectValue CameraControl::levelRow() const
{
    return {levelKey, levelKey, CameraDefault, CameraDefault, std::numeric_limits<int>::max()};
}

EffectValue CameraControl::automaticRow() const
{
    return {automaticKey, automaticKey, true};
}

CameraValue CameraControl::valueIn(const EffectValues& values) const
{
    const int level = values.integer(levelKey);
    return {.automatic = automaticKey && values[automaticKey].toBool(),
            .level = level == CameraDefault ? std::nullopt : std::optional(level)};
}

int CameraControl::levelOf(const CameraValue& value, const QvxDeviceControlRange& range)
{
    return std::clamp(value.level.value_or(range.defaultValue), range.min, range.max);
}

CameraControlView::CameraControlView(const CameraControl& control) : m_control(control)
{
    QVBoxLayout* layout = Build::column(this, {}, 4);
    QHBoxLayout* caption = Build::row(add<QWidget>(layout, {}), {}, 8);
    caption->setStretchFactor(addText(caption, "effectLabel", control.labelId), 1);
    m_level = add<QLabel>(caption, control.levelKey + QStringLiteral("Level"), "effectDescription");
    if (control.automaticKey) addAutomaticMode();
    control.entryIds.isEmpty() ? addSlider() : addList();
    if (control.lockedTextId) m_lockedText = addText(layout, "effectDescription", control.lockedTextId);
}

void CameraControlView::addAutomaticMode()
{
    m_automaticRow = add<QWidget>(static_cast<QBoxLayout*>(layout()), {});
    QHBoxLayout* row = Build::row(m_automaticRow, {}, 8);
    row->setStretchFactor(addText(row, "effectDescription", "LAB_ADJUST_AUTO"), 1);
    m_automatic = add<QCheckBox>(row, m_control.automaticKey + QStringLiteral("Switch"), "1");
    m_automatic->setFixedSize(40, 22);
    m_automatic->setFocusPolicy(Qt::TabFocus);
    Texts::onLanguageChange(m_automatic, [this] {
        m_automatic->setAccessibleName(uiText(m_control.labelId) + ": " + uiText("LAB_ADJUST_AUTO"));
    });
    connect(m_automatic, &QCheckBox::toggled, this,
            [this](bool on) { emit valueEdited(m_control.automaticKey, on); });
}

void CameraControlView::addSlider()
{
    m_sliderRow = add<QWidget>(static_cast<QBoxLayout*>(layout()), {});
    QVBoxLayout* column = Build::column(m_sliderRow);
    m_slider = add<QSlider>(column, m_control.levelKey + QStringLiteral("Slider"));
    m_slider->setOrientation(Qt::Horizontal);
    m_slider->setMinimumHeight(24);
    Texts::onLanguageChange(m_slider, [this] { m_slider->setAccessibleName(uiText(m_control.labelId)); });
    connect(m_slider, &QSlider::valueChanged, this,
            [this](int level) { emit valueEdited(m_control.levelKey, level); });
    if (m_control.scale == CameraControl::Raw) column->addWidget(new SliderMarks(*m_slider));
}

void CameraControlView::addList()
{
    auto* const column = static_cast<QBoxLayout*>(layout());
    column->setSpacing(8);
    m_list = add<BYCombobox>(column, m_control.levelKey + QStringLiteral("List"));
    m_list->setFixedHeight(32);
    m_list->addItems(QStringList(m_control.entryIds.size()));
    Texts::onLanguageChange(m_list, [this] {
        m_list->setAccessibleName(uiText(m_control.labelId));
        for (int i = 0; i < m_control.entryIds.size(); ++i)
            m_list->setItemText(i, uiText(m_control.entryIds[i]));
    });
    connect(m_list, &QComboBox::currentIndexChanged, this,
            [this](int index) { emit valueEdited(m_control.levelKey, index); });
}

void CameraControlView::showValue(const CameraValue& value, const QvxDeviceControlRange* range, bool locked)
{
    setVisible(range);
    if (!range) return;
    const int level = CameraControl::levelOf(value, *range);
    const bool automatic = value.automatic && canBeAutomatic(*range);
    if (m_automatic) {
        m_automaticRow->setVisible(canBeAutomatic(*range));
        m_automatic->setChecked(automatic);
        m_automatic->setDisabled(locked);
    }
    if (m_list) {
        m_list->setCurrentIndex(level);
        m_list->setDisabled(locked);
    }
    if (m_slider) {
        m_slider->setRange(range->min, range->max);
        m_slider->setSingleStep(std::max(1, (range->max - range->min) / 10));
        m_slider->setPageStep(m_slider->singleStep());
        m_slider->setValue(level);
        m_slider->setEnabled(!locked && range->min < range->max);
        m_sliderRow->setHidden(automatic);
        m_level->setText(textOf(level, *range));
    }
    m_level->setHidden(automatic || m_list);
    if (m_lockedText) m_lockedText->setVisible(locked);
}

QString CameraControlView::textOf(int level, const QvxDeviceControlRange& range) const
{
    const double part = range.min < range.max ? double(level - range.min) / (range.max - range.min) : 0;
    switch (m_control.scale) {
    case CameraControl::Raw:
        return QString::number(level);
    case CameraControl::FieldOfView: // the widest is 100°, the narrowest 65°
        return QString::number(int(100 - 35 * part)) + u'°';
    default:
        return QString::number(qRound(100 * part));
    }
}
