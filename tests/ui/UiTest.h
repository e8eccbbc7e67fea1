// Drives real widgets from a GoogleTest. Linking `vcuitest` supplies main() with a QApplication, the look and
// the English texts:
//
//   vc_test(wizard QT LINK vcuitest app_panels)                 on Qt's offscreen platform
//   vc_test(window QT LINK vcuitest app_window WITH display)    on an X display of its own, for video
//
//   uitest::ModalAnswer answer([](QWidget& box) { uitest::click(box, "btnRed"); });
//   uitest::click(window, "btnDelete");                         opens the box and returns once it is answered
//   EXPECT_TRUE(answer.wait());
//   EXPECT_TRUE(uitest::waitFor([&] { return list.count() == 0; }));
//
// A missing, hidden or disabled control throws, which fails the test with its name. QTest and QSignalSpy are
// available for everything else.
#pragma once
#include <QSignalSpy>
#include <QTest>
#include <QTimer>
#include <QWidget>
#include <chrono>
#include <functional>
#include <gtest/gtest.h>
#include <stdexcept>

// Makes GoogleTest print strings readably.
void PrintTo(const QString& text, std::ostream* out);

namespace uitest {

using namespace std::chrono_literals;

// The descendant with this object name; a visible one if there are several.
template <class T = QWidget>
T& find(const QObject& root, const QString& name)
{
    const QList<T*> matches = root.findChildren<T*>(name);
    if (matches.isEmpty()) throw std::runtime_error("No control named " + name.toStdString());
    for (T* match : matches)
        if (match->property("visible").toBool()) return *match;
    return *matches.first();
}

// Runs the event loop until the condition holds. Returns false after the time-out.
[[nodiscard]] bool waitFor(const std::function<bool()>& condition, std::chrono::milliseconds timeout = 20s);
// The same, but throws after a generous time-out. `what` completes "Waited in vain for …".
void require(const std::function<bool()>& condition, const char* what);
// Shows a window and waits until it is on the screen.
void show(QWidget& window);

void click(QWidget& control);
void click(const QObject& root, const QString& name);
void clickRow(const QObject& root, const QString& listName, int row);
// Chooses an entry of an open menu with the keyboard: Qt 6.8 closes a menu at a played click.
void choose(QWidget& menu, QAction& entry);
void choose(QWidget& menu, const QString& entryName);
// Replaces the text of a line edit, spin box or text edit by typing.
void type(const QObject& root, const QString& name, const QString& text);
// Drags with the left button, in the widget's coordinates.
void drag(QWidget& widget, const QPoint& from, const QPoint& to, int steps = 4);

// The texts of all visible labels and buttons, one per line.
QString visibleText(const QWidget& root);

// What the user sees, including video on an X display.
QImage grab(QWidget& widget);
// Returns the path build/screenshots/<name>.png and creates the folder.
std::string screenshotPath(const std::string& name);
// Saves grab() under that path and returns it.
QString screenshot(QWidget& widget, const QString& name);

// Answers the next modal dialog or popup menu that opens while this object exists. Create it before the
// action that blocks. Several are used in the order of creation, also for a dialog that an answer opens.
class ModalAnswer {
public:
    explicit ModalAnswer(std::function<void(QWidget&)> answer);
    // Clicks the button with this object name.
    explicit ModalAnswer(const QString& buttonName);
    ~ModalAnswer();

    // Waits until the answer has been given.
    [[nodiscard]] bool wait(std::chrono::milliseconds timeout = 20s);
    bool answered() const { return m_answered; }
    // The visibleText() of the dialog when it opened.
    QString text() const { return m_text; }

private:
    void poll();

    std::function<void(QWidget&)> m_answer;
    QTimer m_timer;
    QString m_text;
    bool m_answered = false;
};

} // namespace uitest
