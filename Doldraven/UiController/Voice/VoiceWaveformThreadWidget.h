// The picture of voice mode: rings that follow the loudness of the audio sources. A thread draws about 15
// small frames per second while the widget is shown; the GUI thread only stretches them.
#pragma once
#include "Doldraven/UiController/Voice/VoiceRings.h"
#include <QDeadlineTimer>
#include <QWidget>
#include <mutex>
#include <thread>

class VoiceWaveformThreadWidget : public QWidget {
    Q_OBJECT
public:
    explicit VoiceWaveformThreadWidget(QWidget* parent = nullptr);

    // `levels` are dBFS, one for each channel. Ignored while the widget is hidden.
    void setAudioLevels(const QString& deviceId, const QList<double>& levels, bool isDolby);
    bool isRenderThreadRunning() const { return m_renderThread.joinable(); }

protected:
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    void renderFrames(std::stop_token stop);

    LoudnessMix m_mix;

    std::mutex m_mutex; // guards the next four
    QSize m_targetSize;
    float m_level = 0;
    QDeadlineTimer m_levelValid;
    QImage m_frame;

    std::jthread m_renderThread; // last, so that it ends before its data
};
