// A horizontal level meter: green up to 65 %, yellow up to 85 %, red above. Give it a fixed height.
#pragma once
#include "platform/api.h"
#include <QWidget>

class VC_API WidgetColorVolUnitItem : public QWidget {
    Q_OBJECT
public:
    explicit WidgetColorVolUnitItem(QWidget* parent = nullptr);

    // In percent of the width. Repaints only when the bar changes by a pixel.
    void setLevel(double percent);
    double level() const { return m_level; }
    QSize sizeHint() const override { return {400, 16}; }

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    int levelWidth() const;

    double m_level = 0;
};
