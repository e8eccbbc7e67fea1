// The page that names the buttons of the feature strip. Each name stands level with its button, and a click
// on it acts like a click on the button.
#pragma once
#include <QWidget>

class WidgetFunctionBtn;

class WidgetDescription : public QWidget {
    Q_OBJECT
public:
    explicit WidgetDescription(QWidget* parent = nullptr);

    // The button must be in the same window and outlive this page.
    void describe(WidgetFunctionBtn* button);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void showEvent(QShowEvent* event) override;

private:
    void updateDescription();

    struct Entry {
        WidgetFunctionBtn* button;
        QWidget* name;
    };
    QList<Entry> m_entries;
};
