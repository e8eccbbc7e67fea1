#include "Doldraven/UiController/Voice/VoiceWaveformThreadWidget.h"
#include <QPainter>
#include <condition_variable>

using namespace std::chrono_literals;

namespace {
constexpr int stepsPerFrame = 4;
constexpr std::chrono::milliseconds frameInterval(stepsPerFrame* VoiceRings::stepMs);
} // namespace

VoiceWaveformThreadWidget::VoiceWaveformThreadWidget(QWidget* parent)
    : QWidget(parent), m_targetSize(VoiceRingPainter::frameSize({}))
{
    setAttribute(Qt::WA_OpaquePaintEvent);
}

void VoiceWaveformThreadWidget::setAudioLevels(const QString& deviceId, const QList<double>& levels,
                                               bool isDolby)
{
    if (!isRenderThreadRunning()) return;
    const float level = m_mix.report(deviceId, levels, isDolby, QDeadlineTimer::current().deadline());
    const std::scoped_lock lock(m_mutex);
    m_level = level;
    m_levelValid.setRemainingTime(1s);
}

void VoiceWaveformThreadWidget::showEvent(QShowEvent*)
{
    if (isRenderThreadRunning()) return;
    m_mix = {};
    m_frame = {};
    m_renderThread = std::jthread([this](std::stop_token stop) { renderFrames(stop); });
}

// Minimising the window sends a hide event too.
void VoiceWaveformThreadWidget::hideEvent(QHideEvent*)
{
    m_renderThread = {};
}

void VoiceWaveformThreadWidget::resizeEvent(QResizeEvent*)
{
    const std::scoped_lock lock(m_mutex);
    m_targetSize = VoiceRingPainter::frameSize(size());
}

void VoiceWaveformThreadWidget::paintEvent(QPaintEvent*)
{
    std::unique_lock lock(m_mutex);
    const QImage frame = m_frame;
    lock.unlock();

    QPainter painter(this);
    if (frame.isNull()) return painter.fillRect(rect(), Qt::black);

    // Qt spreads a taller area over its thread pool, and waking that costs more than the painting.
    const int bandHeight = qMax(1, int(64 / devicePixelRatioF()));
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    for (int top = 0; top < height(); top += bandHeight) {
        painter.setClipRect(0, top, width(), bandHeight);
        painter.drawImage(rect(), frame);
    }
}

void VoiceWaveformThreadWidget::renderFrames(std::stop_token stop)
{
    VoiceRings rings;
    VoiceRingPainter painter;
    std::condition_variable_any pause;
    std::unique_lock lock(m_mutex);
    while (!stop.stop_requested()) {
        const float level = m_levelValid.hasExpired() ? 0 : m_level;
        const QSize size = m_targetSize;
        lock.unlock();

        for (int step = 0; step < stepsPerFrame; ++step) rings.step(level);
        QImage frame = painter.paint(rings, size);

        lock.lock();
        m_frame = std::move(frame);
        QMetaObject::invokeMethod(this, qOverload<>(&QWidget::update), Qt::QueuedConnection);
        pause.wait_for(lock, stop, frameInterval, [] { return false; });
    }
}
