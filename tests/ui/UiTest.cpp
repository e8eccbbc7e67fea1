#include "tests/ui/UiTest.h"
#include <QAbstractButton>
#include <QApplication>
#include <QDialog>
#include <QDir>
#include <QLabel>
#include <QListWidget>
#include <QMenu>
#include <QPointer>
#include <QScreen>
#include <xcb/xcb.h>

void PrintTo(const QString& text, std::ostream* out)
{
    *out << '"' << text.toStdString() << '"';
}

namespace uitest {
namespace {

// The answers that still wait for a dialog, oldest first, and the dialogs that are being answered.
QList<ModalAnswer*> waitingAnswers;
QList<QPointer<QWidget>> busyDialogs;

void requireUsable(const QWidget& control)
{
    const std::string name = control.objectName().toStdString();
    if (!control.isVisible()) throw std::runtime_error("The control " + name + " is hidden");
    if (!control.isEnabled()) throw std::runtime_error("The control " + name + " is disabled");
}

// While the window manager adopts a window, Qt briefly believes that it lies in the corner of the screen.
bool knowsItsPosition(QWidget& window)
{
    auto* x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    if (!x11 || !x11->connection()) return true;
    xcb_connection_t* connection = x11->connection();
    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(connection)).data->root;
    const auto request = xcb_translate_coordinates(connection, window.winId(), root, 0, 0);
    const std::unique_ptr<xcb_translate_coordinates_reply_t, void (*)(void*)> reply(
        xcb_translate_coordinates_reply(connection, request, nullptr), std::free);
    return reply &&
           window.mapToGlobal(QPoint()) == QPoint(reply->dst_x, reply->dst_y) / window.devicePixelRatio();
}

} // namespace

bool waitFor(const std::function<bool()>& condition, std::chrono::milliseconds timeout)
{
    return QTest::qWaitFor(condition, static_cast<int>(timeout.count()));
}

void require(const std::function<bool()>& condition, const char* what)
{
    if (!waitFor(condition, 60s)) throw std::runtime_error(std::string("Waited in vain for ") + what);
}

void show(QWidget& window)
{
    window.show();
    QWidget& top = *window.window();
    if (!QTest::qWaitForWindowExposed(&top, 20000) || !waitFor([&] { return knowsItsPosition(top); }))
        throw std::runtime_error("The window did not appear");
}

void click(QWidget& control)
{
    requireUsable(control);
    // A check box or radio button only reacts on its indicator and text, which start at the left.
    const bool hasIndicator = control.inherits("QCheckBox") || control.inherits("QRadioButton");
    const QPoint center = control.rect().center();
    const QPoint point = hasIndicator ? QPoint(std::min(center.x(), 14), center.y()) : center;
    QTest::mouseClick(&control, Qt::LeftButton, {}, point);
}

void click(const QObject& root, const QString& name)
{
    click(find(root, name));
}

void clickRow(const QObject& root, const QString& listName, int row)
{
    auto& list = find<QListWidget>(root, listName);
    QTest::mouseClick(list.viewport(), Qt::LeftButton, {}, list.visualItemRect(list.item(row)).center());
}

void choose(QWidget& menu, QAction& entry)
{
    if (!entry.isVisible() || !entry.isEnabled())
        throw std::runtime_error("The entry " + entry.text().toStdString() + " cannot be chosen");
    dynamic_cast<QMenu&>(menu).setActiveAction(&entry);
    QTest::keyClick(&menu, Qt::Key_Return);
}

void choose(QWidget& menu, const QString& entryName)
{
    choose(menu, find<QAction>(menu, entryName));
}

void type(const QObject& root, const QString& name, const QString& text)
{
    QWidget& field = find(root, name);
    requireUsable(field);
    field.setFocus();
    QTest::keyClick(&field, Qt::Key_A, Qt::ControlModifier);
    QTest::keyClick(&field, Qt::Key_Delete);
    // QTest::keyClicks() only knows ASCII.
    for (const QChar character : text)
        QTest::sendKeyEvent(QTest::Click, &field, Qt::Key(character.toUpper().unicode()), QString(character),
                            {});
}

void drag(QWidget& widget, const QPoint& from, const QPoint& to, int steps)
{
    requireUsable(widget);
    QTest::mousePress(&widget, Qt::LeftButton, {}, from);
    for (int step = 1; step <= steps; ++step) {
        const QPointF point = from + (to - from) * step / steps;
        QMouseEvent move(QEvent::MouseMove, point, widget.mapToGlobal(point), Qt::NoButton, Qt::LeftButton,
                         {});
        QApplication::sendEvent(&widget, &move);
    }
    QTest::mouseRelease(&widget, Qt::LeftButton, {}, to);
}

QString visibleText(const QWidget& root)
{
    QStringList lines;
    for (const QWidget* child : root.findChildren<QWidget*>())
        if (child->isVisibleTo(&root) &&
            (qobject_cast<const QLabel*>(child) || child->inherits("QAbstractButton")))
            lines << child->property("text").toString();
    lines.removeAll(QString());
    return lines.join('\n');
}

QImage grab(QWidget& widget)
{
    QApplication::processEvents();
    if (QApplication::platformName() != "xcb") return widget.grab().toImage();
    const QPoint corner = widget.mapToGlobal(QPoint());
    return widget.screen()->grabWindow(0, corner.x(), corner.y(), widget.width(), widget.height()).toImage();
}

std::string screenshotPath(const std::string& name)
{
    QDir().mkpath(VC_SCREENSHOTS);
    return VC_SCREENSHOTS "/" + name + ".png";
}

QString screenshot(QWidget& widget, const QString& name)
{
    const QString path = QString::fromStdString(screenshotPath(name.toStdString()));
    EXPECT_TRUE(grab(widget).save(path)) << path.toStdString();
    return path;
}

ModalAnswer::ModalAnswer(std::function<void(QWidget&)> answer) : m_answer(std::move(answer))
{
    waitingAnswers << this;
    QObject::connect(&m_timer, &QTimer::timeout, [this] { poll(); });
    m_timer.start(10);
}

ModalAnswer::ModalAnswer(const QString& buttonName)
    : ModalAnswer([buttonName](QWidget& dialog) { click(dialog, buttonName); })
{
}

ModalAnswer::~ModalAnswer()
{
    waitingAnswers.removeAll(this);
}

bool ModalAnswer::wait(std::chrono::milliseconds timeout)
{
    return waitFor([this] { return m_answered; }, timeout);
}

void ModalAnswer::poll()
{
    QWidget* popup = QApplication::activePopupWidget();
    const QPointer dialog = popup ? popup : QApplication::activeModalWidget();
    if (!dialog || waitingAnswers.first() != this || busyDialogs.contains(dialog)) return;
    m_timer.stop();
    waitingAnswers.removeFirst();
    busyDialogs << dialog;
    m_text = visibleText(*dialog);
    try {
        m_answer(*dialog);
    } catch (const std::exception& error) {
        // An exception must not cross the event loop, and the dialog must not block the test for ever.
        ADD_FAILURE() << error.what() << " in the dialog that shows:\n" << m_text.toStdString();
        if (dialog) dialog->close();
    }
    busyDialogs.removeLast();
    m_answered = true;
}

} // namespace uitest
