#include "ui/Clicks.h"
#include <QMouseEvent>
#include <QPointer>

namespace {

// Works on the events of windows, before Qt chooses the widget. So the whole click is dropped, from the press
// to the release, and none of its parts reaches a widget alone.
class SeriesFilter : public QObject {
public:
    using QObject::QObject;

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override
    {
        if (!receiver->isWindowType()) return false;
        switch (event->type()) {
        case QEvent::MouseButtonPress:
        case QEvent::MouseButtonDblClick:
            return m_isDropping = isStray(static_cast<const QMouseEvent&>(*event));
        case QEvent::MouseMove:
            // The release goes elsewhere when the window closes.
            m_isDropping &= static_cast<const QMouseEvent*>(event)->buttons() != Qt::NoButton;
            return m_isDropping;
        case QEvent::MouseButtonRelease:
            return std::exchange(m_isDropping, false);
        default:
            return false;
        }
    }

private:
    // Whether the press belongs to a double or triple click on something that is no longer there.
    bool isStray(const QMouseEvent& press)
    {
        const quint64 interval = QApplication::doubleClickInterval(), time = press.timestamp();
        const QPoint place = press.globalPosition().toPoint();
        const bool continues = time - std::exchange(m_lastTime, time) < interval &&
                               time - m_time < 2 * interval && press.button() == m_button &&
                               (place - m_place).manhattanLength() < slip;
        if (continues && QApplication::widgetAt(m_place) != m_target) return true;
        m_time = time;
        m_place = place;
        m_button = press.button();
        m_target = QApplication::widgetAt(place);
        return false;
    }

    static constexpr int slip = 12; // of the hand between two clicks; Qt allows less

    quint64 m_lastTime = 0;
    // The last press that counted
    quint64 m_time = 0;
    QPoint m_place;
    Qt::MouseButton m_button = Qt::NoButton;
    QPointer<QWidget> m_target;

    bool m_isDropping = false;
};

} // namespace

void Clicks::dropStray()
{
    qApp->installEventFilter(new SeriesFilter(qApp));
}
