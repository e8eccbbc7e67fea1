#include "ui/PopupFixers.h"
#include "ui/Look.h"
#include <QEvent>
#include <QScreen>

namespace {

// Moves a popup below a control, or above it where the screen ends.
void placeBelow(QWidget& popup, const QWidget& control, int gap)
{
    const QRect screen = control.screen()->availableGeometry();
    QPoint place = control.mapToGlobal(QPoint(0, control.height() + gap));
    if (place.y() + popup.height() > screen.bottom() + 1)
        place.setY(std::max(screen.top(), place.y() - control.height() - 2 * gap - popup.height()));
    place.setX(std::max(screen.left(), std::min(place.x(), screen.right() + 1 - popup.width())));
    if (popup.pos() != place) popup.move(place);
}

} // namespace

bool MenuPosFixerEventFilter::eventFilter(QObject* watched, QEvent* event)
{
    if (event->type() != QEvent::Move && event->type() != QEvent::Show) return false;
    auto* popup = qobject_cast<QWidget*>(watched);
    if (popup && popup->parentWidget()) placeBelow(*popup, *popup->parentWidget(), 0);
    return false;
}

ToolTipPosFixerEventFilter::ToolTipPosFixerEventFilter()
    : QLabel(nullptr, Qt::ToolTip | Qt::FramelessWindowHint | Qt::WindowTransparentForInput |
                          Qt::NoDropShadowWindowHint)
{
    setAttribute(Qt::WA_TransparentForMouseEvents);
    Look::setClass(this, "popupFrame");
    m_hideTimer.setSingleShot(true);
    connect(&m_hideTimer, &QTimer::timeout, this, &QWidget::hide);
}

bool ToolTipPosFixerEventFilter::eventFilter(QObject* watched, QEvent* event)
{
    auto* control = qobject_cast<QWidget*>(watched);
    if (!control) return false;
    switch (event->type()) {
    case QEvent::ToolTip:
        // The tip may be that of a row in a list, or of the widget around this one.
        if (control->toolTip().isEmpty()) return false;
        hide();
        setText(control->toolTip());
        adjustSize();
        placeBelow(*this, *control, 5);
        show();
        m_hideTimer.start(6000);
        return true;
    case QEvent::Leave:
    case QEvent::Hide:
    case QEvent::HoverLeave:
        if (control->toolTip() == text()) hide();
        return false;
    case QEvent::MouseButtonPress:
        hide();
        return false;
    default:
        return false;
    }
}

int clickPositionSliderStyle::styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                                        QStyleHintReturn* returnData) const
{
    if (hint == SH_Slider_AbsoluteSetButtons) return Qt::LeftButton;
    return QProxyStyle::styleHint(hint, option, widget, returnData);
}
