#include "Doldraven/FunctionWidget/WidgetFunctionBtn.h"
#include "Doldraven/Interface/IPluginInterface.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include <QLabel>
#include <QPushButton>

namespace {

constexpr QSize buttonSize(44, 44);

const struct BuiltInButton {
    WidgetFunctionBtn::FuncBtnType type;
    const char* objectName;
    const char* iconClass;
    const char* textId;
    const char* newVersionId = ""; // the tool tip while there is a newer version
} builtInButtons[] = {
    {WidgetFunctionBtn::Description, "btnDescription", "iconDescription", "LAB_SHOW_BUTTON_NAMES"},
    {WidgetFunctionBtn::LiveStreaming, "btnSources", "iconStream", "LAB_STREAM"},
    {WidgetFunctionBtn::Trevikon, "btnTrevikon", "iconTrevikon", "LAB_OPEN_TREVIKON",
     "LAB_TREVIKON_HAS_NEW_VERSION"},
    {WidgetFunctionBtn::Account, "btnAccount", "iconAccount", "LAB_MY_ACCOUNT"},
    {WidgetFunctionBtn::DeviceSetting, "btnDeviceSetting", "iconDeviceSetting", "LAB_DEVICE_SETTING_UPDATE",
     "LAB_DEVICES_HAVE_NEW_FIRMWARE"},
    {WidgetFunctionBtn::Settings, "btnSettings", "iconSetting", "LAB_TAB_SETING",
     "LAB_SETTINGS_HAVE_NEW_VERSION"},
};

} // namespace

WidgetFunctionBtn::WidgetFunctionBtn(FuncBtnType type, QWidget* parent)
    : QWidget(parent), m_type(type), m_button(new QPushButton(this)), m_newVersionDot(new QLabel(this))
{
    setObjectName("WidgetFunctionBtn");
    setFixedSize(buttonSize);
    m_button->setFixedSize(buttonSize);
    m_button->setFocusPolicy(Qt::TabFocus);
    connect(m_button, &QPushButton::clicked, this, &WidgetFunctionBtn::forceToCheck);
    m_newVersionDot->setObjectName("newVersionDot");
    m_newVersionDot->setGeometry(30, 9, 6, 6);
    m_newVersionDot->setAttribute(Qt::WA_TransparentForMouseEvents);
    m_newVersionDot->hide();

    for (const auto& builtIn : builtInButtons) {
        if (builtIn.type != type) continue;
        m_textId = builtIn.textId;
        m_button->setObjectName(builtIn.objectName);
        Look::setClass(m_button, builtIn.iconClass);
        Texts::bindToolTip(m_button, m_textId);
    }
}

WidgetFunctionBtn::WidgetFunctionBtn(const IPluginInterface& plugin, QWidget* parent)
    : WidgetFunctionBtn(FuncBtnType(plugin.getFunctionButtonType()), parent)
{
    m_plugin = &plugin;
    m_button->setObjectName(plugin.getPluginGuid());
    if (const QString icon = plugin.getFunctionButtonIconName(); !icon.isEmpty())
        m_button->setIcon(Look::icon(icon));
    m_button->setIconSize({20, 20});
    m_button->setStyleSheet(plugin.getFunctionButtonStyleSheet());
    m_button->setCheckable(plugin.isFunctionButtonCheckable());
    m_button->setAutoExclusive(plugin.isFunctionButtonAutoExclusive());
    Texts::onLanguageChange(m_button, [this] {
        m_button->setToolTip(getDesText());
        m_button->setAccessibleName(getDesText());
    });
}

void WidgetFunctionBtn::setPage(QWidget* page)
{
    m_page = page;
    m_button->setCheckable(page != nullptr);
}

QString WidgetFunctionBtn::getDesText() const
{
    if (m_plugin) return m_plugin->getName();
    return m_type == Description ? QString() : uiText(m_textId);
}

void WidgetFunctionBtn::setHasNewVersion(bool hasNewVersion)
{
    const auto& builtIn = *std::ranges::find(builtInButtons, m_type, &BuiltInButton::type);
    Look::setClass(m_button, QString(builtIn.iconClass) + (hasNewVersion ? "New" : ""));
    Texts::bindToolTip(m_button, hasNewVersion ? builtIn.newVersionId : builtIn.textId);
    m_newVersionDot->setVisible(hasNewVersion);
}

void WidgetFunctionBtn::setChecked(bool checked)
{
    m_button->setChecked(checked);
}

void WidgetFunctionBtn::forceToCheck(bool checked)
{
    setChecked(checked);
    emit on_Checked(true);
    emit on_Clicked();
}

void WidgetFunctionBtn::onUiStateChanged(bool enable)
{
    if (m_type != LiveStreaming && m_type != Plugin && m_type != FunctionModule && m_type != Profile) return;
    setEnabled(enable);
    if (m_page) m_page->setEnabled(enable);
}
