// The profile panel: lists the built-in and the user's profiles, and adds, copies, renames and deletes them.
//
// The panel does not switch profiles itself, because running outputs must finish first. It emits
// profileChangeRequested(); its owner stops the outputs, stores the current profile and reloads the scenes.
// The feature strip has no button for this page: users switch profiles with the mode buttons.
#pragma once
#include <QWidget>

class QListWidget;
class QMenu;

class WidgetProfileSetting : public QWidget {
    Q_OBJECT
public:
    explicit WidgetProfileSetting(QWidget* parent = nullptr);

public slots:
    // Selects the row of a profile, which requests the change unless the profile is current.
    void onProfileChanged(const QString& profile);
    // Selects the row of a profile that is current already, and requests nothing.
    void needForceUpdateProfileSettingItem(const QString& profile);

signals:
    // Also emitted after the current profile was renamed: the scenes must be reloaded under the new name.
    void profileChangeRequested(const QString& profile);

protected:
    void showEvent(QShowEvent* event) override;

private:
    void rebuildRows();
    void fillMenu(QMenu* menu, const QString& profile);
    QString askForName(const QString& titleId, const QString& initial);
    void addProfile();
    void copyProfile(const QString& profile);
    void renameProfile(const QString& profile);
    void deleteProfile(const QString& profile);

    QListWidget* m_list;
    // The profile of each row.
    QStringList m_profiles;
};
