#include "plugins/frame/SdkButtons.h"
#include "ui/Build.h"
#include "ui/Desktop.h"
#include "ui/Endpoints.h"
#include "ui/Texts.h"
#include <QPushButton>

SdkButtons::SdkButtons(const char* endpoint, QWidget* parent) : QWidget(parent)
{
    QHBoxLayout* row = Build::row(this, {0, 4, 0, 0}, 8);
    auto* download = Build::addButton(row, "pushButtonNvidiaSdkDownload", "LAB_DOWNLOAD", "redBtn");
    m_redetect = Build::addButton(row, "pushButtonNvidiaSdkRedetect", "LAB_REDETECT");
    row->addStretch();

    const QString address = Endpoints::value(endpoint);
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
