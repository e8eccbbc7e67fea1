#include "Doldraven/mainwindow/Notices.h"
#include "Doldraven/UiController/OnAirState.h"
#include "Doldraven/Util/Settings/Constants.h"
#include "ui/Toasts.h"

Notices::Notices(QWidget& previewArea)
    : m_previewArea(previewArea), m_toast(new DialogToast(previewArea.window()))
{
}

void Notices::showToast(int type, const QString& text)
{
    constexpr int bottomMargin = 15;
    m_toast->setDesText(text);
    // The desktop repeats what fails on air to a user who is in another program.
    if (OnAirState::instance().isOnAir())
        m_announcement = std::make_unique<Desktop::Announcement>(PRODUCT_DISPLAY_NAME, text);
    if (!m_previewArea.isVisible() || m_previewArea.window()->isMinimized()) return;
    m_toast->move(
        m_previewArea.mapToGlobal(QPoint((m_previewArea.width() - m_toast->width()) / 2,
                                         m_previewArea.height() - m_toast->height() - bottomMargin)));
    m_toast->showToast(type);
}

void Notices::hideToast(int type)
{
    m_toast->hideToast(type);
}
