// Edits one custom application: its name, program and arguments.
#pragma once
#include "service/Halvorin/Core/AppInfo.h"
#include "service/Halvorin/Ui/CompanionDialog.h"

class AppEditDialog : public CompanionDialog {
    Q_OBJECT
public:
    static constexpr int iconSize = 128;

    AppEditDialog(const AppInfo& app, QWidget* parent);

    // The entry as the fields describe it. It keeps its icon as long as the path is unchanged.
    AppInfo getAppInfo(const QString& id) const;

private:
    void browse();

    const AppInfo m_original;
    QLineEdit* m_name;
    QLineEdit* m_path;
    QLineEdit* m_arguments;
};
