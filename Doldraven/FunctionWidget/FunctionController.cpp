#include "Doldraven/FunctionWidget/FunctionController.h"
#include "Doldraven/FunctionWidget/WidgetDescription.h"
#include "Doldraven/FunctionWidget/WidgetDeviceSettingPage.h"
#include "Doldraven/Interface/IPluginInterface.h"
#include "Doldraven/Manager/Updates/VersionCheck.h"
#include "Doldraven/UiController/Account/DialogLoginWindow.h"
#include "Doldraven/UiController/Profile/WidgetProfileSetting.h"
#include "Doldraven/UiController/Sources/WidgetSourceSetting.h"
#include "ui/FramelessDialog.h"
#include "ui/Look.h"
#include <QBoxLayout>
#include <QStackedLayout>

namespace {

constexpr int columnWidth = 44;
constexpr int pageWidth = 280;

QWidget* addArea(QBoxLayout* layout, const char* name, const char* cssClass, int width)
{
    auto* area = new QWidget;
    area->setObjectName(name);
    area->setFixedWidth(width);
    Look::setClass(area, cssClass);
    layout->addWidget(area);
    return area;
}

} // namespace

FunctionController::FunctionController(QWidget* parent) : QWidget(parent)
{
    setObjectName("FunctionController");
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Expanding);
    setFixedWidth(columnWidth + pageWidth);

    auto* layout = new QHBoxLayout(this);
    layout->setContentsMargins({});
    layout->setSpacing(0);

    m_column = new QVBoxLayout(addArea(layout, "toolBarWidget", "Hex1F1F1F", columnWidth));
    m_column->setContentsMargins({});
    m_column->setSpacing(0);

    m_pages = new QStackedLayout(addArea(layout, "widgetContainer", "Hex272727", pageWidth));
    m_pages->addWidget(m_sourcePanel = new WidgetSourceSetting);
    m_pages->addWidget(m_description = new WidgetDescription);
    m_pages->addWidget(m_profilePanel = new WidgetProfileSetting);
    m_pages->addWidget(m_devicePage = new WidgetDeviceSettingPage);
}

void FunctionController::initFunctionKey()
{
    if (!m_buttons.isEmpty()) return;
    addButton(WidgetFunctionBtn::Description, m_description);
    WidgetFunctionBtn* sources = addButton(WidgetFunctionBtn::LiveStreaming, m_sourcePanel);
    m_deviceAreaEnd = m_column->count();
    m_column->addStretch();
    WidgetFunctionBtn* trevikon = addButton(WidgetFunctionBtn::Trevikon);
    trevikon->setEnabled(false);
    connect(trevikon, &WidgetFunctionBtn::on_Clicked, this, &FunctionController::trevikonRequested);
    connect(addButton(WidgetFunctionBtn::Account), &WidgetFunctionBtn::on_Clicked, this,
            [this] { DialogLoginWindow::singleton(window())->checkLoginState(); });
    connect(m_devicePage, &WidgetDeviceSettingPage::onFwVersionChanged,
            addButton(WidgetFunctionBtn::DeviceSetting, m_devicePage), &WidgetFunctionBtn::setHasNewVersion);
    WidgetFunctionBtn* settings = addButton(WidgetFunctionBtn::Settings);
    connect(settings, &WidgetFunctionBtn::on_Clicked, this, &FunctionController::settingsRequested);

    const VersionCheck* versions = VersionCheck::singleton();
    connect(versions, &VersionCheck::onApHasNewVersion, settings, &WidgetFunctionBtn::setHasNewVersion);
    connect(versions, &VersionCheck::onTrHasNewVersion, trevikon, [trevikon](bool hasNewVersion) {
        trevikon->setEnabled(true);
        trevikon->setHasNewVersion(hasNewVersion);
    });

    m_sourcePanel->setEnabled(false);
    sources->forceToCheck(true);
}

WidgetFunctionBtn* FunctionController::addButton(WidgetFunctionBtn::FuncBtnType type, QWidget* page)
{
    auto* button = new WidgetFunctionBtn(type);
    button->setPage(page);
    if (page) connect(button, &WidgetFunctionBtn::on_Checked, this, [this, button] { select(button); });
    m_column->addWidget(button);
    m_buttons << button;
    m_description->describe(button);
    return button;
}

void FunctionController::addPluginButton(IPluginInterface& plugin)
{
    if (std::ranges::count(m_buttons, &plugin, &WidgetFunctionBtn::plugin) > 0) return;
    auto* button = new WidgetFunctionBtn(plugin);
    button->onUiStateChanged(m_sourcePanel->isEnabled());
    connect(button, &WidgetFunctionBtn::on_Clicked, this, [this, &plugin] { openPluginDialog(plugin); });
    m_column->insertWidget(m_deviceAreaEnd++, button);
    m_buttons << button;
    m_description->describe(button);
}

void FunctionController::openPluginDialog(IPluginInterface& plugin)
{
    plugin.slotToolBarFuncBtnClicked();
    if (plugin.isNeedDownload() && !plugin.isDownloaded()) return;
    QWidget* const dialog = plugin.getMainUiWidget();
    if (!dialog) return;
    dialog->setParent(window(), dialog->windowFlags() | Qt::Dialog);
    dialog->setWindowModality(Qt::WindowModal);
    FramelessDialog::centerOver(dialog, this);
    dialog->show();
}

void FunctionController::select(WidgetFunctionBtn* button)
{
    const bool typeChanged = button->type() != getCurrentSelectType();
    m_selected = button;
    m_pages->setCurrentWidget(button->page());
    for (WidgetFunctionBtn* each : std::as_const(m_buttons)) each->setChecked(each == button);
    if (typeChanged) emit functionControllerSelectTypeChange(button->type());
}

WidgetFunctionBtn::FuncBtnType FunctionController::getCurrentSelectType() const
{
    return m_selected ? m_selected->type() : WidgetFunctionBtn::Untyped;
}

void FunctionController::onMainWindowPropertyChanged(int type, const QString& key, const QVariant& value)
{
    if (type == WidgetFunctionBtn::LiveStreaming && key == "updateDualModeVertical" && !value.isNull())
        m_sourcePanel->setVerticalSourceControl(value.toBool());
}

void FunctionController::onUiStateChanged(bool enable)
{
    for (WidgetFunctionBtn* button : std::as_const(m_buttons)) button->onUiStateChanged(enable);
    if (enable) m_sourcePanel->refresh();
}

void FunctionController::clearAudioList()
{
    m_sourcePanel->clearAudioList();
}

void FunctionController::onUpdateAudioDeviceList(bool isDefault)
{
    m_sourcePanel->onUpdateAudioDeviceList(isDefault);
}
