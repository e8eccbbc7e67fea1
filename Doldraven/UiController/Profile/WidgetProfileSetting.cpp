#include "Doldraven/UiController/Profile/WidgetProfileSetting.h"

#include "Doldraven/UiController/Profile/DialogNewTovikWindow.h"
#include "Doldraven/UiController/Profile/WidgetProfileItem.h"
#include "Doldraven/UiController/Sources/PanelWidgets.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "ui/Build.h"
#include "ui/Look.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include <QBoxLayout>
#include <QLabel>
#include <QListWidget>
#include <QMenu>
#include <QPushButton>

namespace {

GlobalSettingController& settings()
{
    return *GlobalSettingController::getInstance();
}

QString shownName(const QString& profile)
{
    return builtInProfileMode(profile) >= 0 ? uiText(profile) : profile;
}

} // namespace

WidgetProfileSetting::WidgetProfileSetting(QWidget* parent) : QWidget(parent), m_list(new QListWidget)
{
    setAttribute(Qt::WA_StyledBackground);
    Look::setClass(this, "Hex272727");

    auto* title = new QLabel;
    Look::setClass(title, "groupTitle");
    Texts::bind(title, "LAB_PROFILES");
    QPushButton* add = Build::iconButton("btnAddProfile", "groupBtn", "LAB_ADD_PROFILE");
    connect(add, &QPushButton::clicked, this, &WidgetProfileSetting::addProfile);
    auto* head = new QHBoxLayout;
    head->setContentsMargins(16, 6, 8, 0);
    head->addWidget(title, 1);
    head->addWidget(add);

    m_list->setObjectName("profileListWidget");
    Look::setClass(m_list, "tovikListItem");
    PanelWidgets::keepCurrentSelected(m_list);
    connect(m_list, &QListWidget::currentRowChanged, this, [this](int row) {
        const QString profile = m_profiles.value(row);
        if (row >= 0 && profile != settings().getCurrentProfile()) emit profileChangeRequested(profile);
    });

    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    column->addLayout(head);
    column->addWidget(m_list);

    settings().ensureBuiltInProfiles();
    rebuildRows();
}

void WidgetProfileSetting::onProfileChanged(const QString& profile)
{
    needForceUpdateProfileSettingItem(settings().getCurrentProfile());
    if (m_profiles.contains(profile)) m_list->setCurrentRow(int(m_profiles.indexOf(profile)));
}

void WidgetProfileSetting::needForceUpdateProfileSettingItem(const QString& profile)
{
    const QSignalBlocker blocker(m_list);
    m_list->setCurrentRow(qMax(0, int(m_profiles.indexOf(profile))));
}

void WidgetProfileSetting::showEvent(QShowEvent* event)
{
    QWidget::showEvent(event);
    rebuildRows();
}

void WidgetProfileSetting::rebuildRows()
{
    const QSignalBlocker blocker(m_list);
    m_list->clear();
    m_profiles = settings().getProfileList();
    for (const QString& profile : std::as_const(m_profiles)) {
        auto* row = new WidgetProfileItem(profile, ProfileUiMode(settings().getProfileUiMode(profile)));
        fillMenu(row->addMenu(), profile);
        auto* item = new QListWidgetItem(m_list);
        item->setSizeHint({0, WidgetProfileItem::Height});
        m_list->setItemWidget(item, row);
    }
    const QString current = settings().getCurrentProfile();
    needForceUpdateProfileSettingItem(current.isEmpty() ? settings().getTovikPreferredProfile() : current);
}

void WidgetProfileSetting::fillMenu(QMenu* menu, const QString& profile)
{
    // Queued, because each operation rebuilds the rows and so destroys this menu.
    const auto add = [&](const char* objectName, const char* textId, auto operation) {
        QAction* action = menu->addAction(QString());
        action->setObjectName(objectName);
        Texts::bind(action, textId);
        connect(action, &QAction::triggered, this, std::bind(operation, this, profile), Qt::QueuedConnection);
        return action;
    };
    add("actionCopy", "LAB_COPY_PROFILE", &WidgetProfileSetting::copyProfile);
    if (builtInProfileMode(profile) >= 0) return;
    add("actionRename", "LAB_RENAME", &WidgetProfileSetting::renameProfile);
    QAction* remove = add("actionDelete", "LAB_DELETE", &WidgetProfileSetting::deleteProfile);
    // The loaded scenes keep writing to the current profile.
    connect(menu, &QMenu::aboutToShow, remove,
            [remove, profile] { remove->setEnabled(profile != settings().getCurrentProfile()); });
}

// Returns a free name, or an empty one when the user cancels.
QString WidgetProfileSetting::askForName(const QString& titleId, const QString& initial)
{
    MessageDialog box(this);
    box.setMode(MessageDialog::TextInput);
    box.setTitle(uiText(titleId));
    box.setTextInputBoxTitle(uiText("LAB_POPUP_PROFILE_NAME"));
    box.setButtonInfo(true, uiText("LAB_OK"), true, uiText("LAB_BTN_CANCEL"));
    box.setExistText(m_profiles);
    box.setInitInputString(initial);
    while (box.exec() == QDialog::Accepted) {
        if (isFreeProfileName(box.getTextBoxString(), m_profiles)) return box.getTextBoxString();
        MessageDialog::inform(this, uiText(titleId), uiText("LAB_PROFILE_NAME_TAKEN"));
    }
    return {};
}

void WidgetProfileSetting::addProfile()
{
    DialogNewTovikWindow wizard(this);
    wizard.setExistText(m_profiles);
    if (wizard.exec() != QDialog::Accepted) return;
    settings().setProfileKind(wizard.m_strProfileName, wizard.getLastSelectMode());
    settings().setProfileList(m_profiles + QStringList{wizard.m_strProfileName});
    rebuildRows();
    onProfileChanged(wizard.m_strProfileName);
}

void WidgetProfileSetting::copyProfile(const QString& profile)
{
    const QString name = askForName("LAB_COPY_PROFILE", shownName(profile));
    if (!DeviceSettingController::copyProfile(profile, name)) return;
    GlobalSettingController::copyProfile(profile, name);
    settings().setProfileList(m_profiles + QStringList{name});
    rebuildRows();
}

void WidgetProfileSetting::renameProfile(const QString& profile)
{
    const QString name = askForName("LAB_RENAME", profile);
    if (!DeviceSettingController::editProfile(profile, name)) return;
    GlobalSettingController::editProfile(profile, name);
    const bool wasCurrent = profile == settings().getCurrentProfile();
    if (wasCurrent) settings().setCurrentProfile(name);
    m_profiles.replace(m_profiles.indexOf(profile), name);
    settings().setProfileList(m_profiles);
    rebuildRows();
    if (wasCurrent) emit profileChangeRequested(name);
}

void WidgetProfileSetting::deleteProfile(const QString& profile)
{
    if (!MessageDialog::confirm(this, uiText("LAB_DELETE_PROFILE"),
                                uiText("LAB_DELETE_PROFILE_CONTENT").arg(profile), {}, uiText("LAB_DELETE")))
        return;
    m_profiles.removeAll(profile);
    settings().setProfileList(m_profiles);
    settings().deleteProfile(profile);
    DeviceSettingController::deleteProfile(profile);
    rebuildRows();
}
