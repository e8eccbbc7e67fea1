#include "service/Halvorin/Ui/AppEditDialog.h"
#include "service/Halvorin/Core/DesktopEntry.h"
#include "service/Halvorin/Core/WindowsUtils.h"
#include "ui/MessageDialog.h"
#include <QFileDialog>
#include <QLineEdit>
#include <QPushButton>

AppEditDialog::AppEditDialog(const AppInfo& app, QWidget* parent) : CompanionDialog(parent), m_original(app)
{
    setTitle(app.id.isEmpty() ? tr("DESKTOP_ADD_CUSTOM_APP_DIALOG_TITLE")
                              : tr("DESKTOP_MANAGE_APPS_ACTION_EDIT"));
    setMinimumWidth(440);
    QVBoxLayout* column = bodyColumn();
    addCaption(column, "labelName", tr("DESKTOP_ADD_CUSTOM_APP_DIALOG_APP_NAME"));
    m_name = addField(column, "editName", app.name);
    column->addSpacing(8);
    addCaption(column, "labelPath", tr("DESKTOP_ADD_CUSTOM_APP_DIALOG_APP_PATH"));
    QHBoxLayout* row = addRow(column);
    m_path = addField(row, "editPath", app.path);
    connect(addPushButton(row, "btnBrowse", tr("DESKTOP_ADD_CUSTOM_APP_DIALOG_BROWSE")),
            &QPushButton::clicked, this, &AppEditDialog::browse);
    column->addSpacing(8);
    addCaption(column, "labelArguments", tr("DESKTOP_ADD_CUSTOM_APP_DIALOG_APP_ARGS"));
    m_arguments = addField(column, "editArguments", app.arguments);
    column->addSpacing(8);

    connect(addButton("btnOk", "LAB_OK", Primary), &QPushButton::clicked, this, &QDialog::accept);
    connect(addButton("btnCancel", "LAB_BTN_CANCEL"), &QPushButton::clicked, this, &QDialog::reject);
    m_name->setFocus();
}

AppInfo AppEditDialog::getAppInfo(const QString& id) const
{
    const QString path = m_path->text();
    const bool keepIcon = path == m_original.path && !m_original.iconBase64.isEmpty();
    return {.id = id,
            .name = m_name->text(),
            .path = path,
            .arguments = m_arguments->text(),
            .iconBase64 = keepIcon ? m_original.iconBase64 : WindowsUtils::extractIconBase64(path, iconSize),
            .isManual = true};
}

void AppEditDialog::browse()
{
    const QString file = QFileDialog::getOpenFileName(this, tr("DESKTOP_SELECT_EXE_DIALOG_TITLE"));
    if (file.isEmpty()) return;
    const AppInfo chosen = describe(file);
    if (chosen.path.isEmpty())
        return MessageDialog::inform(this, tr("DESKTOP_ADD_CUSTOM_APP_ERROR_TITLE"),
                                     tr("DESKTOP_ADD_CUSTOM_APP_ERROR_02"));
    m_original = chosen;
    m_path->setText(chosen.path);
    if (m_name->text().trimmed().isEmpty()) m_name->setText(chosen.name);
    if (isShortcut(file)) m_arguments->setText(chosen.arguments);
}

bool AppEditDialog::isShortcut(const QString& file)
{
    return file.endsWith(".desktop", Qt::CaseInsensitive);
}

AppInfo AppEditDialog::describe(const QString& file)
{
    AppInfo app{.name = QFileInfo(file).baseName(), .path = file};
    if (!isShortcut(file)) return app;
    // The file's own name is often an id such as org.example.Editor.
    if (const QString name = DesktopEntry(file).name(); !name.isEmpty()) app.name = name;
    std::tie(app.path, app.arguments) = WindowsUtils::resolveShortcut(file);
    app.iconBase64 = WindowsUtils::extractIconBase64(file, iconSize);
    return app;
}
