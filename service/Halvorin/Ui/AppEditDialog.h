// Edits one custom application: its name, program and arguments.
#pragma once
#include "service/Halvorin/Core/AppInfo.h"
#include "service/Halvorin/Ui/CompanionDialog.h"

class AppEditDialog : public CompanionDialog {
    Q_OBJECT
public:
    static constexpr int iconSize = 128;

    AppEditDialog(const AppInfo& app, QWidget* parent);

    static bool isShortcut(const QString& file); // a `.desktop` file
    // The program that a file is or, as a shortcut, names. Without a path if that is not installed.
    static AppInfo describe(const QString& file);

    // The entry as the fields describe it. It keeps its icon as long as the path is unchanged.
    AppInfo getAppInfo(const QString& id) const;

private:
    void browse();

    AppInfo m_original; // whose icon belongs to the path
    QLineEdit* m_name;
    QLineEdit* m_path;
    QLineEdit* m_arguments;
};
