#include "Doldraven/UiController/Voice/VoiceRings.h"
#include <QVector3D>
#include <algorithm>
#include <cmath>

namespace {

constexpr qint64 reportLifetimeMs = 500;
// -60 dBFS. Faint rings go on in silence, which shows that the view is alive.
constexpr float idleLoudness = 0.375f;
// Distances are in half heights of the picture. Beyond this one it is black.
constexpr float vignetteEnd = 1.35f;
constexpr int profileSteps = 512;

float smoothstep(float from, float to, float value)
{
    const float t = std::clamp((value - from) / (to - from), 0.0f, 1.0f);
    return t * t * (3 - 2 * t);
}

QVector3D mix(QVector3D from, QVector3D to, float share)
{
    return from + (to - from) * share;
}

// The picture at one distance from the centre. A ring's brightness wobbles with sin(3 * angle + phase), so
// the sum of all rings is steady + sin3 * sin(3 * angle) + cos3 * cos(3 * angle).
struct Radial {
    QVector3D ground, ringColour, sparkleColour;
    float steady = 0, sin3 = 0, cos3 = 0;
};

std::vector<Radial> radialProfile(const VoiceRings& state)
{
    std::vector<Radial> profile(profileSteps + 1);
    std::vector<float> loudest(profile.size());
    const auto distanceAt = [](std::size_t step) { return vignetteEnd * float(step) / profileSteps; };

    for (std::size_t slot = 0; slot < state.rings().size(); ++slot) {
        const auto [radius, energy] = state.rings()[slot];
        if (radius < 0) continue;
        const float halfWidth = 0.012f + 0.060f * energy;
        const float visibility =
            smoothstep(0.05f, 0.30f, radius) * std::pow(std::max(0.0f, 1 - radius / 1.35f), 1.3f);
        const float strength = visibility * std::pow(energy, 1.8f);
        const float phase = 2.1f * float(slot);
        const float sinShare = 0.12f * std::cos(phase), cosShare = 0.12f * std::sin(phase);
        for (std::size_t step = 0; step < profile.size(); ++step) {
            const float offset = (distanceAt(step) / 1.25f - radius) / halfWidth;
            if (std::abs(offset) > 3) continue;
            const float shape = std::exp(-offset * offset);
            profile[step].steady += 0.88f * shape * strength;
            profile[step].sin3 += sinShare * shape * strength;
            profile[step].cos3 += cosShare * shape * strength;
            if (shape >= 0.4f) loudest[step] = std::max(loudest[step], energy * visibility);
        }
    }

    const float energy = state.energy();
    const QVector3D glow = mix({0.30f, 0.45f, 0.70f}, {0.85f, 0.90f, 1.00f}, energy) * energy * 0.35f;
    for (std::size_t step = 0; step < profile.size(); ++step) {
        const float distance = distanceAt(step);
        const float scale = 255 * smoothstep(vignetteEnd, 0.65f, distance);
        const QVector3D base = QVector3D(0.008f, 0.008f, 0.012f) +
                               QVector3D(0.010f, 0.018f, 0.035f) * std::exp(-2 * distance) * energy;
        profile[step].ground = (base + glow * std::exp(-3 * distance / 1.25f)) * scale;
        profile[step].ringColour =
            mix({0.25f, 0.60f, 1.00f}, {1.00f, 0.25f, 0.50f}, loudest[step]) * 0.9f * scale;
        profile[step].sparkleColour = QVector3D(0.70f, 0.85f, 1.00f) * 0.25f * scale;
    }
    return profile;
}

} // namespace

float LoudnessMix::report(const QString& deviceId, const QList<double>& levels, bool isDolby, qint64 nowMs)
{
    double peak = silence;
    for (const double level : levels) peak = std::max(peak, level);
    DeviceLevel& reporter = m_deviceLevels[deviceId];
    (isDolby ? reporter.dolbyLevel : reporter.level) = peak;
    reporter.updatedMs = nowMs;

    double power = 0;
    for (const DeviceLevel& device : std::as_const(m_deviceLevels))
        if (nowMs - device.updatedMs <= reportLifetimeMs)
            power += std::pow(10, std::max(device.level, device.dolbyLevel) / 10);
    return float(std::clamp(1 - 10 * std::log10(power) / silence, 0.0, 1.0));
}

void VoiceRings::step(float loudness)
{
    constexpr float seconds = stepMs / 1000.0f;
    const float input = std::max(loudness, idleLoudness);
    m_envelope = std::lerp(m_envelope, input, input > m_envelope ? 0.6f : 0.07f);
    m_mean = std::lerp(m_mean, input, 0.0032f);

    const float speed = 0.22f * (1 + 0.5f * smoothstep(0.6f, 0.9f, m_mean));
    for (Ring& ring : m_rings) {
        if (ring.radius >= 0) ring.radius += speed * seconds;
        if (ring.radius > 1.4f) ring = {};
    }

    m_secondsToNextRing -= seconds;
    if (m_secondsToNextRing > 0) return;
    m_rings[m_nextSlot] = {0, m_envelope};
    m_nextSlot = (m_nextSlot + 1) % m_rings.size();
    m_secondsToNextRing = std::max(0.55f - 0.35f * m_envelope, 0.18f);
}

QSize VoiceRingPainter::frameSize(QSize widgetSize)
{
    constexpr QSize largest(320, 180);
    if (widgetSize.isEmpty()) return largest;
    if (widgetSize.boundedTo(largest) == widgetSize) return widgetSize;
    return QSizeF(widgetSize).scaled(largest, Qt::KeepAspectRatio).toSize().expandedTo({1, 1});
}

QImage VoiceRingPainter::paint(const VoiceRings& rings, QSize size)
{
    if (size != m_size) mapPixels(size);
    const std::vector<Radial> profile = radialProfile(rings);
    const auto channel = [](float value) { return std::min(int(value + 0.5f), 255); };

    QImage frame(size, QImage::Format_RGB32);
    auto* out = reinterpret_cast<QRgb*>(frame.bits());
    for (const Pixel& pixel : m_pixels) {
        const Radial& radial = profile[pixel.distance];
        const float brightness = radial.steady + radial.sin3 * pixel.sin3 + radial.cos3 * pixel.cos3;
        const QVector3D colour =
            radial.ground + (radial.ringColour + radial.sparkleColour * pixel.sparkle) * brightness;
        *out++ = qRgb(channel(colour.x()), channel(colour.y()), channel(colour.z()));
    }
    return frame;
}

void VoiceRingPainter::mapPixels(QSize size)
{
    m_size = size;
    m_pixels.clear();
    for (int row = 0; row < size.height(); ++row) {
        for (int column = 0; column < size.width(); ++column) {
            const double u = (column + 0.5) / size.width(), v = (row + 0.5) / size.height();
            const double x = (2 * u - 1) * size.width() / size.height(), y = 2 * v - 1;
            const double angle = std::atan2(y, x);
            const double noise = std::sin(220 * (12.9898 * u + 78.233 * v)) * 43758.5453;
            m_pixels.push_back({std::min(qRound(std::hypot(x, y) / vignetteEnd * profileSteps), profileSteps),
                                float(std::sin(3 * angle)), float(std::cos(3 * angle)),
                                smoothstep(0.988f, 1, float(noise - std::floor(noise)))});
        }
    }
}
