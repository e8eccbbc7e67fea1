#include "service/Halvorin/Ui/AppManagerWindow.h"
#include "service/Halvorin/Core/AppListManager.h"
#include "service/Halvorin/Ui/AppEditDialog.h"
#include "ui/Look.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include <QDropEvent>
#include <QFileInfo>
#include <QListWidget>
#include <QMimeData>
#include <QPushButton>
#include <QStandardPaths>

namespace {

enum Role { IdRole = Qt::UserRole, IsManualRole };

bool isStartable(const QUrl& url)
{
    const QFileInfo file(url.toLocalFile());
    return file.isFile() && (file.isExecutable() || AppEditDialog::isShortcut(file.fileName()));
}

// Entries without an icon get a neutral one, so that the names line up.
QIcon iconOf(const AppInfo& app)
{
    QPixmap pixmap;
    if (!pixmap.loadFromData(QByteArray::fromBase64(app.iconBase64.toLatin1()), "PNG"))
        return Look::icon("ic_window");
    return pixmap;
}

} // namespace

AppManagerWindow::AppManagerWindow(AppListManager* apps) : m_apps(apps)
{
    setTitle(tr("DESKTOP_MANAGE_APPS_WINDOW_TITLE"));
    makeResizable({500, 400});
    makeStandalone();
    setAcceptDrops(true);

    m_list = Build::add<QListWidget>(bodyColumn(), "listApps", "companionList");
    m_list->setIconSize({20, 20});
    m_list->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    QPushButton* add = addTextButton("btnNew", tr("DESKTOP_MANAGE_APPS_ACTION_NEW"));
    m_edit = addTextButton("btnEdit", tr("DESKTOP_MANAGE_APPS_ACTION_EDIT"));
    m_delete = addTextButton("btnDelete", tr("DESKTOP_MANAGE_APPS_ACTION_DELETE"));
    setFocus();

    connect(add, &QPushButton::clicked, this, &AppManagerWindow::onAddClicked);
    connect(m_edit, &QPushButton::clicked, this, &AppManagerWindow::onEditClicked);
    connect(m_delete, &QPushButton::clicked, this, &AppManagerWindow::onDeleteClicked);
    connect(m_list, &QListWidget::itemSelectionChanged, this, &AppManagerWindow::onSelectionChanged);
    connect(m_list, &QListWidget::itemActivated, this, &AppManagerWindow::onEditClicked);
    connect(m_apps, &AppListManager::appListChanged, this, &AppManagerWindow::refreshList);
    refreshList();
}

void AppManagerWindow::refreshList()
{
    // A phone's request for the list also gets here. It must not cost the selection or decode every icon
    // again.
    const QList<AppInfo> apps = m_apps->getAllApps();
    if (std::exchange(m_listed, apps) == apps) return;
    m_list->clear();
    for (const AppInfo& app : apps) {
        auto* item =
            new QListWidgetItem(iconOf(app), app.name + (app.isManual ? " [Custom]" : " [System]"), m_list);
        item->setData(IdRole, app.id);
        item->setData(IsManualRole, app.isManual);
    }
    onSelectionChanged();
}

// The current item does not count: Qt makes the first one current when the window is activated, and the user
// does not see it.
QString AppManagerWindow::selectedCustomId() const
{
    const QListWidgetItem* item = m_list->selectedItems().value(0);
    return item && item->data(IsManualRole).toBool() ? item->data(IdRole).toString() : QString();
}

void AppManagerWindow::onSelectionChanged()
{
    for (QPushButton* button : {m_edit, m_delete}) button->setEnabled(!selectedCustomId().isEmpty());
}

std::optional<AppInfo> AppManagerWindow::edit(const AppInfo& app)
{
    AppEditDialog dialog(app, this);
    // After the error, the dialog returns with what was entered.
    while (dialog.exec() == Accepted) {
        const AppInfo edited = dialog.getAppInfo(app.id);
        if (edited.name.isEmpty() || edited.path.isEmpty())
            showError(tr("DESKTOP_ADD_CUSTOM_APP_ERROR_01"));
        else if (edited.path != app.path && QStandardPaths::findExecutable(edited.path).isEmpty())
            showError(tr("DESKTOP_MANAGE_APPS_NOT_FOUND"));
        else
            return edited;
    }
    return {};
}

void AppManagerWindow::onAddClicked()
{
    if (const auto app = edit({})) reportUnsaved(m_apps->addCustomApp(*app));
}

void AppManagerWindow::onEditClicked()
{
    AppInfo stored;
    if (!m_apps->getAppById(selectedCustomId(), stored)) return;
    if (const auto app = edit(stored)) reportUnsaved(m_apps->updateCustomApp(*app));
}

void AppManagerWindow::onDeleteClicked()
{
    // The list can be rebuilt while the question is open.
    AppInfo app;
    if (!m_apps->getAppById(selectedCustomId(), app)) return;
    if (MessageDialog::confirm(this, tr("DESKTOP_DELETE_CUSTOM_APP_DIALOG_TITLE"),
                               tr("DESKTOP_DELETE_CUSTOM_APP_DIALOG_MESSAGE"), app.name, uiText("LAB_YES"),
                               uiText("LAB_NO")))
        reportUnsaved(m_apps->removeCustomApp(app.id));
}

void AppManagerWindow::dragEnterEvent(QDragEnterEvent* event)
{
    if (std::ranges::none_of(event->mimeData()->urls(), isStartable)) return;
    // A file manager deletes the file if a move is accepted.
    event->setDropAction(Qt::CopyAction);
    event->accept();
}

void AppManagerWindow::dropEvent(QDropEvent* event)
{
    const QUrl first = event->mimeData()->urls().value(0);
    if (!isStartable(first)) return;
    event->setDropAction(Qt::CopyAction);
    event->accept();
    // The source of the drag is blocked until this function returns.
    QTimer::singleShot(0, this, [this, first] { addDropped(first.toLocalFile()); });
}

void AppManagerWindow::addDropped(const QString& file)
{
    const AppInfo dropped = AppEditDialog::describe(file);
    if (dropped.path.isEmpty()) return showError(tr("DESKTOP_ADD_CUSTOM_APP_ERROR_02"));
    if (const auto app = edit(dropped)) reportUnsaved(m_apps->addCustomApp(*app));
}

void AppManagerWindow::showError(const QString& text)
{
    MessageDialog::inform(this, tr("DESKTOP_ADD_CUSTOM_APP_ERROR_TITLE"), text);
}

void AppManagerWindow::reportUnsaved(bool saved)
{
    if (!saved) showError(tr("DESKTOP_MANAGE_APPS_NOT_SAVED"));
}
