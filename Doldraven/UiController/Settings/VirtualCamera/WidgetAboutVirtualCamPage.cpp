#include "Doldraven/UiController/Settings/VirtualCamera/WidgetAboutVirtualCamPage.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "platform/paths/paths.h"
#include "ui/AutoLogger.h"
#include "ui/Build.h"
#include "ui/Texts.h"
#include <QLineEdit>

namespace {

constexpr int longestName = 259; // what the tool accepts

GlobalSettingController& settings()
{
    return *GlobalSettingController::getInstance();
}

} // namespace

WidgetAboutVirtualCamPage::WidgetAboutVirtualCamPage(QWidget* parent) : QWidget(parent), m_name(new QLineEdit)
{
    const AutoLogger trace("WidgetAboutVirtualCamPage::WidgetAboutVirtualCamPage");
    setObjectName("WidgetAboutVirtualCamPage");
    m_name->setObjectName("lineEditVirtualCamName");
    m_name->setMaxLength(longestName);

    QVBoxLayout* page = Build::column(this, {16, 16, 16, 16}, 12);
    Build::addField(page, "LAB_RENAME_VIRTUAL_CAM", m_name);
    m_error = Build::add<QLabel>(page, "labelError", "errorLabel");
    m_error->setWordWrap(true);
    m_error->hide();
    Build::addText(page, "rowInfo", "LAB_VIRTUAL_CAM_HINT", "labelHint");
    page->addStretch();

    connect(m_name, &QLineEdit::editingFinished, this, &WidgetAboutVirtualCamPage::rename);
    connect(&m_tool, &QProcess::finished, this, [this](int exitCode, QProcess::ExitStatus status) {
        finish(status == QProcess::NormalExit && exitCode == 0);
    });
    connect(&m_tool, &QProcess::errorOccurred, this, [this](QProcess::ProcessError error) {
        if (error == QProcess::FailedToStart) finish(false);
    });
}

void WidgetAboutVirtualCamPage::showEvent(QShowEvent* event)
{
    const AutoLogger trace("WidgetAboutVirtualCamPage::updateUi");
    QWidget::showEvent(event);
    if (m_tool.state() != QProcess::NotRunning) return;
    m_error->hide();
    showStoredName();
}

void WidgetAboutVirtualCamPage::showStoredName()
{
    m_name->setText(settings().getVirtualCamName());
}

void WidgetAboutVirtualCamPage::rename()
{
    const AutoLogger trace("WidgetAboutVirtualCamPage::on_lineEditVirtualCamName_editingFinished");
    // The field also reports the end of the editing when it loses the focus.
    if (m_tool.state() != QProcess::NotRunning || m_name->text() == settings().getVirtualCamName()) return;
    m_newName = m_name->text();
    if (m_newName.trimmed().isEmpty()) return showStoredName();

    m_error->hide();
    m_name->setReadOnly(true);
    // The tool keeps the name in its working folder.
    const QString folder = QString::fromStdString(vc::paths::program());
    m_tool.setWorkingDirectory(folder);
    m_tool.start(folder + "/QuorvaneRenameVirtualCamTool", {m_newName});
}

void WidgetAboutVirtualCamPage::finish(bool renamed)
{
    m_name->setReadOnly(false);
    if (renamed) {
        settings().setVirtualCamName(m_newName);
    } else {
        UI_LOG(Error) << "Cannot rename the virtual camera:" << m_tool.errorString()
                      << m_tool.readAllStandardError().trimmed();
        Texts::bind(m_error, "LAB_VIRTUAL_CAM_NOT_RENAMED");
        m_error->show();
    }
    showStoredName();
}
