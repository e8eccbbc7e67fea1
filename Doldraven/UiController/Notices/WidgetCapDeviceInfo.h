// One capture card in the "Performance" popup.
#pragma once
#include <QWidget>

class ElidedLabel;
class QLabel;
struct GraphVideoSourceInfo;

class WidgetCapDeviceInfo : public QWidget {
    Q_OBJECT

public:
    explicit WidgetCapDeviceInfo(QWidget* parent = nullptr);

    void showSource(const GraphVideoSourceInfo& source);

private:
    ElidedLabel* m_name;
    QLabel* m_input;
    QLabel* m_capture;
    QLabel* m_delivered;
};
