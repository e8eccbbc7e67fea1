// Lists the applications that a phone may start, and adds, edits and deletes the custom ones. A program or a
// `.desktop` file can be dropped onto it.
#pragma once
#include "service/Halvorin/Core/AppInfo.h"
#include "service/Halvorin/Ui/CompanionDialog.h"

class AppListManager;
class QListWidget;

class AppManagerWindow : public CompanionDialog {
    Q_OBJECT
public:
    explicit AppManagerWindow(AppListManager* apps);

protected:
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dropEvent(QDropEvent* event) override;

private:
    void refreshList();
    void onAddClicked();
    void onEditClicked();
    void onDeleteClicked();
    void onSelectionChanged();
    void addDropped(const QString& file);
    // Empty unless a custom entry is selected.
    QString selectedCustomId() const;
    // Runs the editor until the entry is complete; empty if it was cancelled.
    std::optional<AppInfo> edit(const AppInfo& app);
    void showError(const QString& text);
    void reportUnsaved(bool saved);

    AppListManager* const m_apps;
    std::optional<QList<AppInfo>> m_listed;
    QListWidget* m_list;
    QPushButton* m_edit;
    QPushButton* m_delete;
};
