// Notices a capture card that keeps delivering fewer frames than it should. Each card is reported once: the
// user is on air and cannot do more than read it.
#pragma once
#include <QHash>
#include <QString>

class FrameRateWatch {
public:
    // Takes one measurement. Returns true when the user should be told.
    bool isTooLow(const QString& deviceId, double measured, double expected)
    {
        int& lowInARow = m_lowInARow[deviceId];
        if (lowInARow >= patience) return false;
        // No frames at all means no signal or a paused scene, not a slow computer.
        lowInARow = measured > 0 && measured < expected * tolerance ? lowInARow + 1 : 0;
        return lowInARow == patience;
    }

private:
    static constexpr int patience = 10;
    static constexpr double tolerance = 0.8;

    QHash<QString, int> m_lowInARow;
};
