// The settings dialog: a column of tabs beside a stack of pages. The main window keeps one.
//
//   dialog->openMultiCdnTab();
//   dialog->exec();
//
// A page is a plain widget that stores its changes at once; the dialog scrolls it. To add one, name its class
// in the table of tabs in DialogAboutSetting.cpp. A tab without a page is shown disabled.
#pragma once
#include "ui/FramelessDialog.h"
#include <QMap>

class QButtonGroup;
class QScrollArea;
class QStackedWidget;

class DialogAboutSetting : public FramelessDialog {
    Q_OBJECT
public:
    enum Tab { General = 0, Support = 1, Record = 2, Streaming = 3, VirtualCamera = 4, Shortcuts = 5 };

    explicit DialogAboutSetting(QWidget* parent = nullptr);

    // Selects a Tab and scrolls its page. A tab that voice mode hides is replaced by the first one; an
    // unknown tab, or one without a page, changes nothing.
    void showPage(int tab, int scrollValue = 0);
    // Selects the first tab that has a page.
    void openSettingTab();
    void openMultiCdnTab() { showPage(Streaming); }

protected:
    void retranslate() override;
    void showEvent(QShowEvent* event) override;
    void changeEvent(QEvent* event) override;

private:
    QWidget* createTabs();
    QLayout* createFooter();
    void updateVoiceModeUi();

    QButtonGroup* m_tabs;
    QStackedWidget* m_stack;
    QMap<int, QScrollArea*> m_pages;
};
