#include "Doldraven/UiController/Settings/DialogAboutSetting.h"

#include "Doldraven/Manager/Remote/WebsocketManager.h"
#include "Doldraven/UiController/Settings/DeviceSettings/DeviceSettingHost.h"
#include "Doldraven/UiController/Settings/General/WidgetAboutSettingNormalPage.h"
#include "Doldraven/UiController/Settings/Hotkey/WidgetHotkeyPage.h"
#include "Doldraven/UiController/Settings/Output/WidgetAboutOutputPage.h"
#include "Doldraven/UiController/Settings/Remote/WidgetAboutRemoteControlPage.h"
#include "Doldraven/UiController/Settings/Support/ReportMessages.h"
#include "Doldraven/UiController/Settings/Support/WidgetAboutFeedbackPage.h"
#include "Doldraven/UiController/Settings/VirtualCamera/WidgetAboutVirtualCamPage.h"
#include "Doldraven/UiController/Streaming/widgetMultiCdn.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "ui/Build.h"
#include "ui/Look.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include <QBoxLayout>
#include <QButtonGroup>
#include <QEvent>
#include <QLabel>
#include <QPushButton>
#include <QRadioButton>
#include <QScrollArea>
#include <QScrollBar>
#include <QStackedWidget>

namespace {

template <class Page>
QWidget* create()
{
    return new Page;
}

struct TabRow {
    DialogAboutSetting::Tab id;
    const char* buttonName;
    const char* textId;
    // The text in voice mode; null hides the tab there.
    const char* voiceTextId;
    QWidget* (*createPage)();
    // Null for a tab that needs no device.
    bool (*isOffered)() = nullptr;
};

bool isRemoteControlOffered()
{
    return WebsocketManager::singleton()->mayListen();
}

// Top to bottom.
constexpr TabRow TABS[] = {
    {DialogAboutSetting::General, "rbtn_0_Setting", "LAB_GENERAL", "LAB_GENERAL",
     create<WidgetAboutSettingNormalPage>},
    {DialogAboutSetting::Record, "rbtn_1_Output", "LAB_RECORD_SET", "LAB_VOICE_RECORD_SET",
     create<WidgetAboutOutputPage>},
    {DialogAboutSetting::Streaming, "rbtn_1_MultiCdn", "LAB_STREAM_SET", nullptr, create<widgetMultiCdn>},
    {DialogAboutSetting::VirtualCamera, "rbtn_8_VirtualCam", "LAB_VIRTUAL_CAM", nullptr,
     create<WidgetAboutVirtualCamPage>},
    {DialogAboutSetting::Shortcuts, "rbtn_6_HotKey", "LAB_HOT_KEY", "LAB_HOT_KEY", create<WidgetHotkeyPage>},
    {DialogAboutSetting::RemoteControl, "rbtn_7_RemoteControl", "LAB_WEBSOCKET_REMOTE",
     "LAB_WEBSOCKET_REMOTE", create<WidgetAboutRemoteControlPage>, isRemoteControlOffered},
    {DialogAboutSetting::Support, "rbtn_2_Faq", "LAB_SUGGESTION_REPORT", "LAB_SUGGESTION_REPORT",
     create<WidgetAboutFeedbackPage>},
};

// Below the others.
constexpr struct {
    DialogAboutSetting::Tab id;
    const char* buttonName;
    const char* model;
} DEVICE_TABS[] = {
    {DialogAboutSetting::HotButton, "rbtn_3_HotBtn", "TK208"},
    {DialogAboutSetting::Mjpg144, "rbtn_4_Mjpg144", "TK364G2"},
    {DialogAboutSetting::TK456, "rbtn_5_TK456", "TK456"},
};

// The style sheet hides the indicator, which would otherwise be the only clickable part beside the text.
class TabButton : public QRadioButton {
protected:
    bool hitButton(const QPoint& position) const override { return rect().contains(position); }
};

} // namespace

DialogAboutSetting::DialogAboutSetting(QWidget* parent)
    : FramelessDialog(parent), m_tabs(new QButtonGroup(this)), m_stack(new QStackedWidget),
      m_devices(new DeviceSettingHost(this))
{
    setObjectName("DialogAboutSetting");
    setTitleId("LAB_CAM_SETTING_TITLE");
    setMinimumSize(760, 656);
    resize(minimumSize());

    m_stack->setObjectName("aboutSettingTabWidget");
    connect(m_tabs, &QButtonGroup::idToggled, this, [this](int id, bool checked) {
        if (checked) showTab(id);
    });

    auto* pageArea = new QVBoxLayout;
    pageArea->setSpacing(0);
    pageArea->addWidget(m_stack, 1);
    auto* columns = new QHBoxLayout(body());
    columns->setContentsMargins(0, 0, 0, 0);
    columns->setSpacing(0);
    columns->addWidget(createTabs());
    columns->addLayout(pageArea);
    m_support = findChild<WidgetAboutFeedbackPage*>();
    pageArea->addLayout(createFooter());
    connect(m_devices, &DeviceSettingHost::devicesChanged, this, &DialogAboutSetting::updateTabs);
    updateTabs();
}

QAbstractButton* DialogAboutSetting::addTab(Tab id, const char* buttonName)
{
    auto* button = new TabButton;
    button->setObjectName(buttonName);
    button->setMinimumHeight(44);
    button->setFocusPolicy(Qt::TabFocus);
    Look::setClass(button, "noIndicatorRadio");
    m_tabs->addButton(button, id);
    return button;
}

QWidget* DialogAboutSetting::createTabs()
{
    auto* tabs = new QWidget;
    tabs->setFixedWidth(220);
    Look::setClass(tabs, "Hex1F1F1F");
    auto* column = new QVBoxLayout(tabs);
    column->setContentsMargins(4, 8, 4, 8);
    column->setSpacing(0);
    for (const TabRow& tab : TABS) {
        QAbstractButton* const button = addTab(tab.id, tab.buttonName);
        button->setEnabled(tab.createPage != nullptr);
        column->addWidget(button);
        if (!tab.createPage) continue;

        auto* scroll = new QScrollArea;
        scroll->setWidgetResizable(true);
        scroll->setFocusPolicy(Qt::NoFocus);
        scroll->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        scroll->setWidget(tab.createPage());
        m_stack->addWidget(scroll);
        m_pages.insert(tab.id, scroll);
    }
    for (const auto& tab : DEVICE_TABS) {
        column->addWidget(addTab(tab.id, tab.buttonName));
        m_tabs->button(tab.id)->setText(tab.model);
    }
    column->addStretch();
    return tabs;
}

// The tab column reaches down to the dialog's edge, so the button cannot use the base class's full-width row.
QLayout* DialogAboutSetting::createFooter()
{
    auto* line = new QLabel;
    line->setFixedHeight(1);
    Look::setClass(line, "line");
    auto* buttons = new QHBoxLayout;
    buttons->setSpacing(16);
    buttons->addStretch();
    const auto add = [buttons](const char* name, const char* textId, const char* cssClass) {
        QPushButton* const button = Build::addButton(buttons, name, textId, cssClass);
        button->setMinimumWidth(110);
        return button;
    };
    m_send = add("btnSubmit", "LAB_SUBMIT", "redBtn");
    m_send->hide();
    connect(m_support, &WidgetAboutFeedbackPage::updateReportBtnStatus, m_send, &QWidget::setEnabled);
    auto* report = new ReportMessages(m_support, this);
    connect(m_send, &QPushButton::clicked, report, &ReportMessages::send);
    connect(add("btnClose", "LAB_CLOSE", "normalBtn"), &QPushButton::clicked, this, &QDialog::accept);

    auto* footer = new QVBoxLayout;
    footer->setContentsMargins(16, 0, 16, 16);
    footer->setSpacing(16);
    footer->addWidget(line);
    footer->addLayout(buttons);
    return footer;
}

void DialogAboutSetting::showTab(int id)
{
    const bool leavesSupport = isVisible() && m_stack->currentWidget() == m_pages[Support] && id != Support;
    if (leavesSupport && m_support->hasPendingReport()) return askBeforeLeavingSupport(id);
    for (const auto& tab : DEVICE_TABS)
        if (tab.id == id) m_devices->select(tab.model);
    m_stack->setCurrentWidget(m_pages[id]);
    m_send->setVisible(id == Support);
}

// Closing the dialog asks nothing, because the page keeps its text.
void DialogAboutSetting::askBeforeLeavingSupport(int nextTab)
{
    m_tabs->button(Support)->setChecked(true);
    const MessageDialog* question = MessageDialog::ask(this, uiText("LAB_HINT"), uiText("LAB_CLOSE_TAB"));
    connect(question, &QDialog::accepted, this, [this, nextTab] {
        m_support->resetFeedbackPage();
        m_tabs->button(nextTab)->setChecked(true);
    });
}

void DialogAboutSetting::showPage(int tab, int scrollValue)
{
    updateTabs();
    if (!m_pages.contains(tab)) return;
    if (m_tabs->button(tab)->isHidden()) return openSettingTab();
    // Callers open the record page to show its encoder section.
    if (tab == Record) GlobalSettingController::getInstance()->setIsRecordProfileExpand(true);
    m_tabs->button(tab)->setChecked(true);
    if (auto* const scroll = qobject_cast<QScrollArea*>(m_pages[tab]))
        scroll->verticalScrollBar()->setValue(scrollValue);
}

void DialogAboutSetting::openSettingTab()
{
    for (const TabRow& tab : TABS)
        if (QAbstractButton* button = m_tabs->button(tab.id); m_pages.contains(tab.id) && !button->isHidden())
            return button->setChecked(true);
}

void DialogAboutSetting::updateTabs()
{
    const auto* settings = GlobalSettingController::getInstance();
    const bool voice = settings->getIsVoiceMode(settings->getCurrentProfile());
    for (const TabRow& tab : TABS) {
        const char* textId = voice ? tab.voiceTextId : tab.textId;
        m_tabs->button(tab.id)->setVisible(textId && (!tab.isOffered || tab.isOffered()));
        if (textId) m_tabs->button(tab.id)->setText(uiText(textId));
    }
    updateDeviceTabs();
    if (!m_tabs->checkedButton() || m_tabs->checkedButton()->isHidden()) openSettingTab();
}

void DialogAboutSetting::updateDeviceTabs()
{
    for (const auto& tab : DEVICE_TABS) {
        const bool present = m_devices->isPresent(tab.model);
        if (present && !m_pages.contains(tab.id)) {
            QWidget* const page = m_devices->page(tab.model);
            // Two models can share a page.
            if (page && m_stack->indexOf(page) < 0) m_stack->addWidget(page);
            if (page) m_pages.insert(tab.id, page);
        }
        m_tabs->button(tab.id)->setVisible(present && m_pages.contains(tab.id));
    }
}

void DialogAboutSetting::retranslate()
{
    updateTabs();
}

void DialogAboutSetting::showEvent(QShowEvent* event)
{
    updateTabs();
    // Otherwise the first tab would show the keyboard's focus line before any key was pressed.
    setFocus();
    FramelessDialog::showEvent(event);
}

void DialogAboutSetting::changeEvent(QEvent* event)
{
    FramelessDialog::changeEvent(event);
    // A modal dialog that is disabled along with its parent could not be closed any more.
    if (event->type() == QEvent::EnabledChange && !isEnabled()) reject();
}
