// The buttons of a page that asks for a missing SDK: one opens the download page, if endpoints.ini has its
// address, and the other looks for the SDK again.
#pragma once
#include "platform/api.h"
#include <QWidget>

class QPushButton;

class VC_API SdkButtons : public QWidget {
    Q_OBJECT

public:
    explicit SdkButtons(const char* endpoint, QWidget* parent = nullptr);

    void setDetecting(bool on);

signals:
    void redetectClicked();

private:
    QPushButton* m_redetect;
};
