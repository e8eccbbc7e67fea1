#include "plugins/frame/SdkButtons.h"
#include "ui/Build.h"
#include "ui/Desktop.h"
#include "ui/Endpoints.h"
#include "ui/Texts.h"
#include <QPushButton>

SdkButtons::SdkButtons(const char* endpoint, QWidget* parent) : QWidget(parent)
{
    QHBoxLayout* row = Build::row(this, {0, 4, 0, 0}, 8);
    auto* download = Build::add<QPushButton>(row, "pushButtonNvidiaSdkDownload", "redBtn");
    m_redetect = Build::add<QPushButton>(row, "pushButtonNvidiaSdkRedetect", "normalBtn");
    row->addStretch();
    for (QPushButton* button : {download, m_redetect}) {
        button->setFixedHeight(32);
        button->setAutoDefault(false);
    }

    const QString address = Endpoints::value(endpoint);
    Texts::bind(download, "LAB_DOWNLOAD");
    download->setHidden(address.isEmpty());
    connect(download, &QPushButton::clicked, this, [address] { Desktop::openAddress(address); });
    connect(m_redetect, &QPushButton::clicked, this, &SdkButtons::redetectClicked);
    setDetecting(false);
}

void SdkButtons::setDetecting(bool on)
{
    m_redetect->setEnabled(!on);
    Texts::bind(m_redetect, on ? "LAB_DETECTING" : "LAB_REDETECT");
}
