#include "Doldraven/UiController/Downloads/MessageBoxCustomPath.h"
#include "Doldraven/UiController/Sources/PanelWidgets.h"
#include "Doldraven/Util/Settings/Constants.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "ui/Build.h"
#include "ui/Desktop.h"
#include "ui/Texts.h"
#include "ui/widgets/ElidedLabel.h"
#include <QDir>
#include <QFileDialog>
#include <QTemporaryDir>

using Build::add;

namespace {

GlobalSettingController& settings()
{
    return *GlobalSettingController::getInstance();
}

QString createdVideosFolder()
{
    QDir().mkpath(videosFolder());
    return videosFolder();
}

// The first of these that exists. One on a slow drive is kept: it may answer by the time of the download.
QString initialFolder(const QString& wanted)
{
    for (const QString& folder : {wanted, settings().getFwPath(), settings().getSnapshotPath()})
        if (!folder.isEmpty() && Desktop::folderExists(folder).value_or(true)) return folder;
    return createdVideosFolder();
}

} // namespace

MessageBoxCustomPath::MessageBoxCustomPath(QWidget* parent) : FramelessDialog(parent)
{
    setObjectName("MessageBoxCustomPath");
    setFixedWidth(520);
    setTitleId("LAB_FW_UPDATE_SAVE_COMFIRM");
    QVBoxLayout* column = Build::column(body(), {16, 16, 16, 16}, 8);
    Build::addText(column, "rowName", "LAB_FW_SYNC_DOWNLOAD", "label");
    Build::addText(column, "groupTitle", "LAB_FW_UPDATE_FAILED_RETRY", "label_3");
    column->addSpacing(8);

    auto* line = new QWidget;
    Build::addField(column, "LAB_TXT_SAVE_PATH", line);
    QHBoxLayout* row = Build::row(line, {}, 8);
    auto* field = add<QWidget>(row, "pathContainer", "pathField");
    field->setFixedHeight(Build::controlHeight);
    row->setStretchFactor(field, 1);
    m_pathLabel = new ElidedLabel("lineEditPath", "rowName");
    Build::row(field, {10, 0, 10, 0})->addWidget(m_pathLabel);
    connect(Build::addButton(row, "btnCustomPath", "LAB_CHANGE_PATH"), &QPushButton::clicked, this,
            &MessageBoxCustomPath::choosePath);
    m_error = Build::addText(column, "errorLabel", "LAB_UNABLE_ACCESS", "labelErrorPath");
    m_error->hide();
    column->addStretch();

    connect(addButton("btnRed", "LAB_OK", Primary), &QPushButton::clicked, this, &QDialog::accept);
    connect(addButton("btnCancel", "LAB_BTN_CANCEL"), &QPushButton::clicked, this, &QDialog::reject);
    // No button has been chosen yet.
    body()->setFocusPolicy(Qt::ClickFocus);
    body()->setFocus();
}

void MessageBoxCustomPath::setPath(const QString& path)
{
    useFolder(initialFolder(path));
}

void MessageBoxCustomPath::choosePath()
{
    QFileDialog* chooser = PanelWidgets::saveFolderChooser(this, m_path);
    connect(chooser, &QFileDialog::fileSelected, this, [this](const QString& folder) {
        const bool usable = QTemporaryDir(folder + "/vireocast-XXXXXX").isValid();
        useFolder(usable ? folder : createdVideosFolder());
        m_error->setVisible(!usable);
    });
    PanelWidgets::openAndDelete(chooser);
}

void MessageBoxCustomPath::useFolder(const QString& folder)
{
    m_path = folder;
    settings().setFwPath(folder);
    m_pathLabel->setFullText(QDir::toNativeSeparators(folder));
}
