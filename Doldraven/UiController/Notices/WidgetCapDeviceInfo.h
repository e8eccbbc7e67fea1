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
    // What the scene receives from the card's audio input; 0 channels for nothing.
    void showAudio(int channels, int sampleRate);

private:
    ElidedLabel* m_name;
    QLabel* m_problem;
    QLabel* m_input;
    QLabel* m_capture;
    QLabel* m_delivered;
    QLabel* m_audio;
};
