// A multi-line text field with a length limit and a counter such as "(12/140)" below it.
#pragma once
#include <QWidget>

class QLabel;
class QPlainTextEdit;

class LimitedTextEdit : public QWidget {
    Q_OBJECT
public:
    LimitedTextEdit(const QString& editName, const QString& counterName, int editHeight);

    // Longer text, typed or pasted later too, is cut at the limit.
    void reset(const QString& text, int limit);
    QString text() const;

signals:
    void textChanged();

private:
    void enforceLimit();

    QPlainTextEdit* m_edit;
    QLabel* m_counter;
    int m_limit = 0;
};
