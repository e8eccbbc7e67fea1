// The settings dialog: a column of tabs beside a stack of pages. The main window keeps one.
//
//   dialog->openMultiCdnTab();
//   dialog->exec();
//
// A page is a plain widget that stores its changes at once; the dialog scrolls it. To add one, name its class
// in the table of tabs in DialogAboutSetting.cpp. A tab without a page is shown disabled. The tabs of the
// maker's devices get their pages from plug-ins, and are there while such a device is attached.
#pragma once
#include "ui/FramelessDialog.h"
#include <QMap>

class DeviceSettingHost;
class QAbstractButton;
class QButtonGroup;
class QPushButton;
class QStackedWidget;
class WidgetAboutFeedbackPage;

class DialogAboutSetting : public FramelessDialog {
    Q_OBJECT
public:
    enum Tab {
        General = 0,
        Support = 1,
        Record = 2,
        Streaming = 3,
        VirtualCamera = 4,
        Shortcuts = 5,
        RemoteControl = 6,
        HotButton = 7,
        Mjpg144 = 8,
        TK456 = 9,
    };

    explicit DialogAboutSetting(QWidget* parent = nullptr);

    // Selects a Tab and scrolls its page. A hidden tab is replaced by the first one; an unknown tab, or one
    // without a page, changes nothing.
    void showPage(int tab, int scrollValue = 0);
    // Selects the first tab that has a page.
    void openSettingTab();
    void openMultiCdnTab() { showPage(Streaming); }
    void openRecordTab() { showPage(Record); }

protected:
    void retranslate() override;
    void showEvent(QShowEvent* event) override;
    void changeEvent(QEvent* event) override;

private:
    QWidget* createTabs();
    QAbstractButton* addTab(Tab id, const char* buttonName);
    QLayout* createFooter();
    void showTab(int id);
    void askBeforeLeavingSupport(int nextTab);
    void updateTabs();
    void updateDeviceTabs();

    QButtonGroup* m_tabs;
    QStackedWidget* m_stack;
    QMap<int, QWidget*> m_pages;
    DeviceSettingHost* m_devices;
    WidgetAboutFeedbackPage* m_support = nullptr;
    QPushButton* m_send = nullptr;
};
