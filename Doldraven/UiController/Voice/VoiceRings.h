// The voice view's animation without a widget or a clock: the loudness of all audio sources, the rings that
// it gives birth to, and their picture. Loudness runs from 0 (-96 dBFS) to 1 (0 dBFS).
#pragma once
#include <QHash>
#include <QImage>
#include <array>
#include <vector>

// Sums the power of the devices that have reported within the last half second.
class LoudnessMix {
public:
    // `levels` are dBFS, one for each channel. Returns the loudness of the mix.
    float report(const QString& deviceId, const QList<double>& levels, bool isDolby, qint64 nowMs);

private:
    static constexpr double silence = -96;
    struct DeviceLevel {
        double level = silence;
        double dolbyLevel = silence;
        qint64 updatedMs = 0;
    };
    QHash<QString, DeviceLevel> m_deviceLevels;
};

// Rings are born at the centre and travel outwards; the louder the input, the more often and the faster.
class VoiceRings {
public:
    static constexpr int stepMs = 16;
    struct Ring {
        float radius = -1; // negative for an empty slot
        float energy = 0;  // the envelope at its birth
    };

    void step(float loudness);
    const std::array<Ring, 16>& rings() const { return m_rings; }
    float energy() const { return m_envelope; }

private:
    std::array<Ring, 16> m_rings;
    std::size_t m_nextSlot = 0;
    float m_envelope = 0;
    float m_mean = 0;
    float m_secondsToNextRing = 0.3f;
};

// Draws the rings. All that depends on the distance from the centre is computed once per frame and distance,
// and all that depends on the pixel once per size.
class VoiceRingPainter {
public:
    // The picture's size for a widget: at most 320 x 180, in the same aspect ratio.
    static QSize frameSize(QSize widgetSize);

    QImage paint(const VoiceRings& rings, QSize size);

private:
    struct Pixel {
        int distance;     // index into the radial profile
        float sin3, cos3; // of three times the angle
        float sparkle;
    };
    void mapPixels(QSize size);

    QSize m_size;
    std::vector<Pixel> m_pixels;
};
