#include "Doldraven/UiController/VideoEffects/RadioBtnColorConfig.h"
#include "ui/Texts.h"
#include <QMenu>

RadioBtnColorConfig::RadioBtnColorConfig(QButtonGroup* group, QWidget* parent, bool isDefault)
    : RadioBtnAudioConfig(group, parent)
{
    setObjectName("RadioBtnColorConfig");
    auto* menu = findChild<QMenu*>();
    auto* rename = menu->findChild<QAction*>("actionRename");
    auto* remove = menu->findChild<QAction*>("actionDelete");
    for (QAction* entry : {rename, remove}) entry->setVisible(!isDefault);

    auto* reset = new QAction(menu);
    reset->setObjectName("actionReset");
    Texts::bind(reset, "LAB_RESTORE_DEFAULT");
    connect(reset, &QAction::triggered, this, [this] { emit onReset(configId()); });
    menu->insertAction(remove, reset);
}
