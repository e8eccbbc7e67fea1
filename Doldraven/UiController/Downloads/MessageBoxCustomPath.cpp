#include "Doldraven/UiController/Downloads/MessageBoxCustomPath.h"
#include "Doldraven/UiController/Sources/PanelWidgets.h"
#include "Doldraven/Util/Settings/Constants.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "ui/Background.h"
#include "ui/Build.h"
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

// The first of these that exists, else the videos folder. A network drive can take seconds to reply.
QString firstFolder(const QStringList& wanted)
{
    for (const QString& folder : wanted)
        if (!folder.isEmpty() && QFileInfo(folder).isDir()) return folder;
    QDir().mkpath(videosFolder());
    return videosFolder();
}

bool isWritable(const QString& folder)
{
    return QTemporaryDir(folder + "/vireocast-XXXXXX").isValid();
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

    m_ok = addButton("btnRed", "LAB_OK", Primary);
    connect(m_ok, &QPushButton::clicked, this, &QDialog::accept);
    connect(addButton("btnCancel", "LAB_BTN_CANCEL"), &QPushButton::clicked, this, &QDialog::reject);
    // No button has been chosen yet.
    body()->setFocusPolicy(Qt::ClickFocus);
    body()->setFocus();
}

void MessageBoxCustomPath::setPath(const QString& path)
{
    const QStringList wanted{path, settings().getFwPath(), settings().getSnapshotPath()};
    useFolderFrom([wanted] { return firstFolder(wanted); });
}

void MessageBoxCustomPath::choosePath()
{
    QFileDialog* chooser = PanelWidgets::saveFolderChooser(this, m_path);
    connect(chooser, &QFileDialog::fileSelected, this, [this](const QString& folder) {
        useFolderFrom([folder] { return isWritable(folder) ? folder : firstFolder({}); }, folder);
    });
    PanelWidgets::openAndDelete(chooser);
}

void MessageBoxCustomPath::useFolderFrom(std::function<QString()> find, const QString& chosen)
{
    m_ok->setEnabled(false);
    Background::later(std::move(find), this, [=, this, search = ++m_lastSearch](const QString& folder) {
        if (search != m_lastSearch) return;
        m_path = folder;
        settings().setFwPath(folder);
        m_pathLabel->setFullText(QDir::toNativeSeparators(folder));
        m_error->setVisible(!chosen.isEmpty() && folder != chosen);
        m_ok->setEnabled(true);
    });
}
