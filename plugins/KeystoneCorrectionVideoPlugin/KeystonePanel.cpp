#include "plugins/KeystoneCorrectionVideoPlugin/KeystonePanel.h"
#include "plugins/KeystoneCorrectionVideoPlugin/KeystoneValues.h"
#include "plugins/frame/EffectPanel.h"
#include "ui/Build.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include <QComboBox>
#include <QLabel>
#include <QPushButton>
#include <QSlider>

using Build::add;

namespace {

void addConfirmation(EffectPanel& panel)
{
    QWidget* const note = panel.addNote("LAB_KEYSTONE_MAN_DES");
    auto* const buttons = new QWidget;
    QHBoxLayout* const layout = Build::row(buttons);
    const auto addButton = [&](const char* objectName, const char* cssClass, const char* textId,
                               bool confirms) {
        QPushButton* const button = Build::addButton(layout, objectName, textId, cssClass);
        QObject::connect(button, &QPushButton::clicked, &panel,
                         [&panel, confirms] { emit panel.valueEdited(Keystone::Confirmed, confirms); });
        return button;
    };
    auto* const done = addButton("btnDoneForDetect", "redBtn", "LAB_BTN_DONE", true);
    auto* const change = addButton("btnEditDetectResult", "normalBtn", "LAB_BTN_EDIT", false);
    layout->addStretch();

    panel.addControl(buttons, [=](const EffectValues& values) {
        const bool isConfirmed = values[Keystone::Confirmed].toBool();
        note->setHidden(isConfirmed);
        done->setHidden(isConfirmed);
        change->setVisible(isConfirmed);
        for (QWidget* control : {note, buttons}) control->setEnabled(values.isOn());
    });
}

// With a button on either side, which moves it by one step.
QWidget* addSizeSlider(EffectPanel& panel, const EffectValue& row)
{
    QWidget* const control = panel.addSlider(row);
    auto* const slider = control->findChild<QSlider*>();
    QHBoxLayout* const layout =
        Build::row(add<QWidget>(static_cast<QBoxLayout*>(control->layout()), {}), {}, 8);
    const auto addButton = [&](const char* name, const char* icon, QAbstractSlider::SliderAction action) {
        auto* button = add<QPushButton>(layout, slider->objectName() + name);
        button->setIcon(Look::icon(icon));
        button->setFixedSize(20, 24);
        button->setFocusPolicy(Qt::NoFocus); // the arrow keys do the same
        QObject::connect(button, &QPushButton::clicked, slider, [=] { slider->triggerAction(action); });
    };
    addButton("Minus", "ic_minus", QAbstractSlider::SliderSingleStepSub);
    layout->addWidget(slider, 1);
    addButton("Plus", "ic_add", QAbstractSlider::SliderSingleStepAdd);
    return control;
}

void addSize(EffectPanel& panel)
{
    const EffectValues rows(Keystone::table);
    panel.addList(rows.row(Keystone::Mode), "LAB_IMAGE_RATIO", {"LAB_ADJUST_AUTO", "LAB_CUSTOM"});
    auto* const list = panel.findChild<QComboBox*>(Keystone::Mode + QStringLiteral("List"))->parentWidget();
    QWidget* const width = addSizeSlider(panel, rows.row(Keystone::Width));
    QWidget* const height = addSizeSlider(panel, rows.row(Keystone::Height));

    auto* const note = new QLabel;
    note->setWordWrap(true);
    Look::setClass(note, "effectDescription");
    Texts::bind(note, "LAB_KEYSTONE_SIZE_I");
    panel.addControl(note, [=](const EffectValues& values) {
        const bool isConfirmed = values[Keystone::Confirmed].toBool();
        list->setVisible(isConfirmed);
        for (QWidget* control : {width, height, static_cast<QWidget*>(note)})
            control->setVisible(isConfirmed && values.integer(Keystone::Mode) == Keystone::Custom);
        for (QWidget* control : {list, static_cast<QWidget*>(note)}) control->setEnabled(values.isOn());
    });
}

} // namespace

void fillKeystonePanel(EffectPanel& panel)
{
    panel.addSwitch(Keystone::table[0]);
    addConfirmation(panel);
    addSize(panel);
}
