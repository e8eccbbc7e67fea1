#include "ui/DialogRemainSpace.h"
#include "ui/Build.h"
#include "ui/Texts.h"
#include <QEvent>
#include <QLabel>

DialogRemainSpace::DialogRemainSpace(QWidget* parent)
    : QDialog(parent, Qt::ToolTip | Qt::FramelessWindowHint | Qt::NoDropShadowWindowHint)
{
    setObjectName("DialogRemainSpace");
    setFixedWidth(300);
    auto* lines = Build::column(Build::add<QWidget>(Build::column(this), "widgetRemainTime", "popupFrame"),
                                {12, 12, 12, 12}, 8);
    m_pcTime = Build::add<QLabel>(lines, "apRemainTime");
    m_sdTime = Build::add<QLabel>(lines, "sdkRemainTime");
    for (QLabel* line : {m_pcTime, m_sdTime}) {
        line->setWordWrap(true);
        line->hide();
    }
}

void DialogRemainSpace::setRemainPcTime(qint64 secs)
{
    showTime(m_pcTime, "LAB_HOVER_REMAINING_PC_TIME", secs);
}

void DialogRemainSpace::setRemainSdTime(const QMap<QString, int>& secsByDevice)
{
    const int shortest =
        secsByDevice.isEmpty() ? 0 : *std::min_element(secsByDevice.begin(), secsByDevice.end());
    showTime(m_sdTime, "LAB_HOVER_REMAINING_SD_TIME", shortest);
}

void DialogRemainSpace::showTime(QLabel* line, const char* textId, qint64 secs)
{
    if (secs > 0) line->setText(uiText(textId).replace("{00:00:00}", clockText(secs)));
    line->setVisible(secs > 0);
    ensurePolished();
    const QLayout* lines = line->parentWidget()->layout();
    setFixedHeight(std::max(lines->totalHeightForWidth(width()), lines->totalMinimumSize().height()));
}

void DialogRemainSpace::changeEvent(QEvent* event)
{
    QDialog::changeEvent(event);
    if (event->type() == QEvent::ActivationChange && !isActiveWindow()) hide();
}
