// A row in a source's menu that opens effects: a widget that looks and behaves like the other entries.
//
//     menu->addAction(new QCustomAction(name, menu));
#pragma once
#include <QWidgetAction>

class QLabel;
class QMenu;

class WidgetAdvanceFunction : public QWidget {
    Q_OBJECT
public:
    explicit WidgetAdvanceFunction(QWidget* parent = nullptr);

    void setText(const QString& text);
    void setHoverState(bool hover);

protected:
    void leaveEvent(QEvent* event) override;

private:
    QLabel* m_text;
};

class QCustomAction : public QWidgetAction {
    Q_OBJECT
public:
    QCustomAction(const QString& text, QMenu* menu);
};
