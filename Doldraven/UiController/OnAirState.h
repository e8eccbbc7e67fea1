// Whether the program records or streams. What would disturb that, such as another save folder, has to wait.
//
//     connect(&OnAirState::instance(), &OnAirState::changed, this, &Page::updateLock);
//     if (!OnAirState::instance().isOnAir()) settings.setSnapshotPath(folder);
//
// There is one, on the GUI thread. The main window keeps it up to date.
#pragma once
#include <QObject>

class OnAirState : public QObject {
    Q_OBJECT
public:
    static OnAirState& instance();

    // A capture device that records by itself counts, too.
    bool isOnAir() const { return m_onAir; }
    void setOnAir(bool onAir);
    bool isStreaming() const { return m_streaming; }
    void setStreaming(bool streaming);

signals:
    void changed(bool isOnAir);
    void streamingChanged(bool isStreaming);
    // Asks the main window to rebuild all graphs with new settings. That would end every recording and
    // stream, so it is for use off air only.
    void rebuildRequested();

private:
    OnAirState() = default;

    bool m_onAir = false;
    bool m_streaming = false;
};
