// The message boxes of one part of the main window, such as its outputs. There is at most one about each
// subject, and none blocks its caller.
#pragma once
#include <QMultiMap>
#include <QPointer>

class MessageDialog;
class QDialog;
class QWidget;

class MessageBoxes : public QObject {
public:
    explicit MessageBoxes(QWidget* window) : m_window(window) {}

    // A box with the button "Close", which deletes itself after it has closed. Null while there is one about
    // the same subject. Without a subject there can be any number.
    MessageDialog* create(const QString& title, const QString& subject = {});
    // Shows this text and the button "OK".
    void warn(const char* textId);
    // Null if none is open.
    MessageDialog* find(const QString& subject) const;

    void close(const QString& subject);
    // Rejects all that are visible.
    void closeAll();
    // Includes another dialog, such as a file chooser.
    void add(QDialog* dialog, const QString& subject = {});

private:
    QWidget* const m_window;
    QMultiMap<QString, QPointer<QDialog>> m_open; // by subject
};
