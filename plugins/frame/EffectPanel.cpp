#include "plugins/frame/EffectPanel.h"
#include "plugins/frame/PictureTile.h"
#include "ui/Build.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include "ui/widgets/BYCombobox.h"
#include <QCheckBox>
#include <QLabel>
#include <QLocale>
#include <QPushButton>
#include <QScrollArea>
#include <QScrollBar>
#include <QSlider>
#include <QSpinBox>
#include <cmath>

using Build::add;
using Build::addText;

namespace {

QPushButton* addRestoreButton(QBoxLayout* layout)
{
    QPushButton* button = Build::iconButton("restoreButton", "groupBtn", "LAB_RESTORE_DEFAULT", "ic_default");
    layout->addWidget(button);
    return button;
}

// An icon whose tool tip is the explanation.
void addHint(QBoxLayout* layout, const char* textId)
{
    auto* icon = add<QLabel>(layout, {});
    icon->setPixmap(Look::icon("ic_info").pixmap(16));
    // Only rich text wraps.
    Texts::onLanguageChange(icon, [=] { icon->setToolTip("<p>" + uiText(textId).toHtmlEscaped() + "</p>"); });
}

// The largest of 1, 2, 5, 10, 20… that is at most a hundredth of the range.
int roundStep(int positions)
{
    int step = 1;
    for (int power = 1;; power *= 10)
        for (const int next : {2 * power, 5 * power, 10 * power}) {
            if (next > positions / 100) return step;
            step = next;
        }
}

QString textOf(const EffectValue::Slider& slider, double value)
{
    const QLocale locale = [] {
        QLocale chosen(Texts::language());
        chosen.setNumberOptions(QLocale::OmitGroupSeparator);
        return chosen;
    }();
    const QString number = slider.decimals
                               ? locale.toString(value / std::pow(10, slider.decimals), 'f', slider.decimals)
                               : locale.toString(value);
    return *slider.unit ? number + ' ' + slider.unit : number;
}

} // namespace

EffectPanel::EffectPanel(const char* titleId, const char* descriptionId)
{
    setObjectName("effectFilterWidget");
    setAttribute(Qt::WA_StyledBackground);
    setMinimumWidth(260);
    QVBoxLayout* page = Build::column(this);

    // The right margin aligns the restore icon, not its button, with the controls below.
    QVBoxLayout* head = Build::column(add<QWidget>(page, "titleBar"), {16, 12, 10, 12}, 4);
    QHBoxLayout* titleRow = Build::row(add<QWidget>(head, "widgetTitle"), {}, 8);
    titleRow->addStrut(32); // the title keeps its place where the restore button is hidden
    titleRow->setStretchFactor(addText(titleRow, "effectTitle", titleId, "titleLabel"), 1);
    m_restore = addRestoreButton(titleRow);
    if (descriptionId) addText(head, "effectDescription", descriptionId, "description");
    head->addStretch();
    head->parentWidget()->setMinimumHeight(80); // as with one line of description
    add<QFrame>(page, "line", "effectLine")->setFixedHeight(1);

    m_scrollArea = add<QScrollArea>(page, "scrollArea");
    page->setStretchFactor(m_scrollArea, 1);
    m_scrollArea->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_scrollArea->setWidgetResizable(true);
    m_scrollArea->setFocusPolicy(Qt::NoFocus);
    auto* contents = new QWidget;
    Look::setClass(contents, "Hex272727");
    m_scrollArea->setWidget(contents);
    m_controls = m_page = Build::column(contents, {16, 16, 16, 16}, 16);
    // The controls keep their width when the scroll bar appears.
    QScrollBar* bar = m_scrollArea->verticalScrollBar();
    connect(bar, &QScrollBar::rangeChanged, this, [this, bar](int, int max) {
        m_page->setContentsMargins(16, 16, max > 0 ? 16 - bar->sizeHint().width() : 16, 16);
    });
    m_failure = addText(m_page, "errorLabel", "LAB_EFFECT_FAILED", "failure");
    m_failure->hide();
    m_page->addStretch();
}

QWidget* EffectPanel::addSection()
{
    auto* section = new QWidget;
    m_page->insertWidget(m_page->count() - 1, section);
    m_controls = Build::column(section, {}, 16);
    return section;
}

QWidget* EffectPanel::addSwitch(const EffectValue& row, const char* labelId)
{
    auto* control = new QWidget;
    QHBoxLayout* layout = Build::row(control, {}, 8);
    layout->setStretchFactor(addText(layout, "effectLabel", labelId), 1);
    if (row.slider.hintId) addHint(layout, row.slider.hintId);
    auto* box = add<QCheckBox>(layout, row.key + QStringLiteral("Switch"), "1");
    box->setFixedSize(40, 22);
    box->setFocusPolicy(Qt::TabFocus);
    Texts::onLanguageChange(box, [box, labelId] { box->setAccessibleName(uiText(labelId)); });

    connect(box, &QCheckBox::toggled, this, [this, &row](bool on) { emit valueEdited(row.key, on); });
    addControl(control,
               [box, &row](const EffectValues& values) { box->setChecked(values[row.key].toBool()); });
    return control;
}

EffectPanel::ShowNumber EffectPanel::addLevel(QBoxLayout* layout, const EffectValue& row)
{
    auto* level = add<QLabel>(layout, row.key + QStringLiteral("Level"), "effectDescription");
    return [level, &row](double value) { level->setText(textOf(row.slider, value)); };
}

EffectPanel::ShowNumber EffectPanel::addField(QBoxLayout* layout, const EffectValue& row)
{
    auto* field = add<QSpinBox>(layout, row.key + QStringLiteral("Field"));
    field->setFixedSize(56, 24);
    field->setAlignment(Qt::AlignCenter);
    field->setRange(int(row.min), int(row.max));
    field->setKeyboardTracking(false); // on air, the digits of a number must not act one by one
    Texts::onLanguageChange(field, [field, &row] { field->setAccessibleName(uiText(row.slider.labelId)); });
    connect(field, &QSpinBox::valueChanged, this,
            [this, &row](int value) { emit valueEdited(row.key, value); });
    return [field](double value) { field->setValue(qRound(value)); };
}

QWidget* EffectPanel::addSlider(const EffectValue& row)
{
    auto* control = new QWidget;
    QVBoxLayout* layout = Build::column(control, {}, 4);
    QHBoxLayout* caption = Build::row(add<QWidget>(layout, {}), {}, 8);
    caption->setStretchFactor(addText(caption, "effectLabel", row.slider.labelId), 1);
    if (row.slider.hintId) addHint(caption, row.slider.hintId);
    const ShowNumber showNumber = row.slider.typed ? addField(caption, row) : addLevel(caption, row);

    const double scale = row.slider.positionsPerUnit;
    auto* slider = add<QSlider>(layout, row.key + QStringLiteral("Slider"));
    slider->setOrientation(Qt::Horizontal);
    slider->setMinimumHeight(24);
    slider->setRange(qRound(row.min * scale), qRound(row.max * scale));
    slider->setSingleStep(row.slider.step ? row.slider.step
                                          : roundStep(slider->maximum() - slider->minimum()));
    slider->setPageStep(10 * slider->singleStep());
    Texts::onLanguageChange(slider, [=, &row] {
        slider->setAccessibleName(uiText(row.slider.labelId));
        showNumber(slider->value() / scale);
    });

    connect(slider, &QSlider::valueChanged, this,
            [this, &row, scale](int position) { emit valueEdited(row.key, position / scale); });
    addControl(control, [=, &row](const EffectValues& values) {
        control->setEnabled(values.isOn());
        slider->setValue(qRound(values[row.key].toDouble() * scale));
        showNumber(values[row.key].toDouble());
    });
    return control;
}

void EffectPanel::keepFromWheel(QWidget* control)
{
    control->setFocusPolicy(Qt::StrongFocus);
    control->installEventFilter(this);
}

bool EffectPanel::eventFilter(QObject*, QEvent* event)
{
    if (event->type() != QEvent::Wheel || m_scrollArea->verticalScrollBar()->maximum() == 0) return false;
    event->ignore(); // the page gets it
    return true;
}

QWidget* EffectPanel::addList(const EffectValue& row, const char* labelId, const QList<const char*>& entryIds)
{
    auto* control = new QWidget;
    QVBoxLayout* layout = Build::column(control, {}, 8);
    addText(layout, "effectLabel", labelId);
    auto* list = add<BYCombobox>(layout, row.key + QStringLiteral("List"));
    list->setFixedHeight(32);
    list->addItems(QStringList(entryIds.size()));
    Texts::onLanguageChange(list, [=] {
        list->setAccessibleName(uiText(labelId));
        for (int i = 0; i < entryIds.size(); ++i) list->setItemText(i, uiText(entryIds[i]));
    });

    connect(list, &QComboBox::currentIndexChanged, this,
            [this, &row](int index) { emit valueEdited(row.key, index); });
    addControl(control,
               [list, &row](const EffectValues& values) { list->setCurrentIndex(values.integer(row.key)); });
    return control;
}

void EffectPanel::addTiles(const EffectValue& row, const QList<Tile>& tiles, QSize fieldSize,
                           QSize pictureSize)
{
    constexpr int Columns = 3;
    auto* control = new QWidget;
    auto* grid = Build::layOut<QGridLayout>(control, {}, 16);
    grid->setVerticalSpacing(8);
    for (int column = 0; column < Columns; ++column) grid->setColumnStretch(column, 1);

    for (int i = 0; i < tiles.size(); ++i) {
        const QVariant value = tiles[i].value;
        auto* tile = new PictureTile(fieldSize, control);
        tile->setObjectName(row.key + QStringLiteral("Tile") + value.toString());
        tile->setIcon(tiles[i].picture);
        tile->setIconSize(pictureSize);
        Texts::bind(tile, tiles[i].textId);
        Texts::bindToolTip(tile, tiles[i].textId);
        grid->addWidget(tile, i / Columns, i % Columns);

        connect(tile, &PictureTile::toggled, this, [this, &row, value](bool checked) {
            if (checked) emit valueEdited(row.key, value);
        });
        m_views << [tile, &row, value](const EffectValues& values) {
            if (values[row.key] == value) tile->setChecked(true);
        };
    }
    addControl(control);
}

QPushButton* EffectPanel::addHeading(const char* textId, const char* hintId)
{
    auto* heading = new QWidget;
    QHBoxLayout* layout = Build::row(heading, {}, 8);
    layout->setStretchFactor(addText(layout, "effectLabel", textId), 1);
    addHint(layout, hintId);
    addControl(heading);
    return addRestoreButton(layout);
}

QWidget* EffectPanel::addNote(const char* textId)
{
    auto* control = new QWidget;
    addText(Build::column(control), "effectDescription", textId);
    addControl(control);
    return control;
}

void EffectPanel::addLine()
{
    auto* line = new QFrame;
    Look::setClass(line, "effectLine");
    line->setFixedHeight(1);
    addControl(line);
}

void EffectPanel::addControl(QWidget* control, std::function<void(const EffectValues&)> show)
{
    const int end = m_controls->count() - (m_controls == m_page); // the page ends with a stretch
    m_controls->insertWidget(end, control,
                             control->sizePolicy().expandingDirections().testFlag(Qt::Vertical));
    for (QWidget* part : control->findChildren<QWidget*>())
        if (qobject_cast<QSlider*>(part) || qobject_cast<QComboBox*>(part) || qobject_cast<QSpinBox*>(part))
            keepFromWheel(part);
    if (show) m_views << std::move(show);
}

void EffectPanel::hideRestoreButton()
{
    m_restore->hide();
}

void EffectPanel::showFailure(bool failed)
{
    m_failure->setVisible(failed);
}

void EffectPanel::showValues(const EffectValues& values)
{
    const QSignalBlocker blocker(this);
    for (const auto& show : m_views) show(values);
}
