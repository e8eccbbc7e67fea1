// The record options behind the tool row's "more" button.
#pragma once
#include <QMenu>

class widgetMoreBtnMenu : public QMenu {
    Q_OBJECT

public:
    explicit widgetMoreBtnMenu(QWidget* parent);

    // A second handle on the HDR switch.
    QAction* hdrEntry() const { return m_hdr; }
    // Offers to record on the SD card of a device together with the program.
    void showSyncRecord(bool show);
    void popUpBelowParent();

private:
    QAction* m_syncRecord;
    QAction* m_hdr;
};
