// What happens to the sources of all graphs. Sources come and go with their graphs, so they emit these
// signals here, and a receiver connects once:
//
//     connect(SourceEvents::singleton(), &SourceEvents::windowLost, this, &DeviceNotices::onWindowLost);
//
// One per process, on the GUI thread.
#pragma once
#include <QList>
#include <QObject>

class SourceEvents : public QObject {
    Q_OBJECT

public:
    static SourceEvents* singleton()
    {
        static auto* const events = new SourceEvents;
        return events;
    }

signals:
    void resized(); // a graph has changed the rectangle of a source by itself
    void windowLost(const QString& graphId, const QString& deviceId); // closed or minimised

    // RMS in dB for each channel, every 100 ms.
    void audioLevels(const QString& graphId, const QString& deviceId, const QList<double>& levels);
    void audioSettingsChanged(const QString& graphId, const QString& deviceId); // level, mute or monitor
    void noiseDetected(const QString& deviceId, const QString& graphId);        // steady noise
    // The bitstream of a Dolby card cannot be captured, for lack of a decoder.
    void bitstreamFailed(const QString& deviceId);
    // There are microphones for the default audio graph, but none could be opened.
    void defaultMicFailed();
    // Another microphone takes the place of the stored one.
    void defaultMicMissing(const QString& name, const QString& replacement);
};
