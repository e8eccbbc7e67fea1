#include "Doldraven/mainwindow/OnAir/widgetMoreBtnMenu.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/Util/Tool.h"
#include "ui/Texts.h"

widgetMoreBtnMenu::widgetMoreBtnMenu(QWidget* parent) : QMenu(parent)
{
    setObjectName("widgetMoreBtnMenu");
    const auto addEntry = [this](const char* name, const char* textId) {
        QAction* action = addAction(QString());
        action->setObjectName(name);
        Texts::bind(action, textId);
        return action;
    };
    m_syncRecord = addEntry("actionSyncRecord", "LAB_RECORD_ON_CARD_TOO");
    m_syncRecord->setCheckable(true);
    m_syncRecord->setVisible(false);
    auto* settings = GlobalSettingController::getInstance();
    connect(this, &QMenu::aboutToShow, this,
            [this, settings] { m_syncRecord->setChecked(settings->getIsSyncDeviceRecord()); });
    connect(m_syncRecord, &QAction::triggered, this,
            [settings](bool on) { settings->setIsSyncDeviceRecord(on); });

    m_hdr = addEntry("actionHdrRecord", "LAB_OPEN_HDR");
    connect(addEntry("actionOpenFolder", "LAB_OPEN_RECORD_FOLDER"), &QAction::triggered, &Tool::openFolder);
}

void widgetMoreBtnMenu::showSyncRecord(bool show)
{
    m_syncRecord->setVisible(show);
}

void widgetMoreBtnMenu::popUpBelowParent()
{
    const QWidget* button = parentWidget();
    popup(button->mapToGlobal(QPoint(button->width() - sizeHint().width(), button->height() + 4)));
}
