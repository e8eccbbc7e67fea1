// Lets the settings dialog rebuild all graphs, which only the main window can do. That would end every
// recording and stream, so it is allowed only while there is none.
//
//     connect(&reload, &StudioReload::allowedChanged, this, &Page::updateLock);
//     if (reload.isAllowed()) { settings.setOpenVSync(on); reload.request(); }
//
// There is one, on the GUI thread. The main window keeps it up to date and carries the requests out.
#pragma once
#include <QObject>

class StudioReload : public QObject {
    Q_OBJECT
public:
    static StudioReload& instance();

    bool isAllowed() const { return m_allowed; }
    void setAllowed(bool allowed);
    // Does nothing unless it is allowed.
    void request();

    // Whether a stream is among the outputs that forbid it.
    bool isStreaming() const { return m_streaming; }
    void setStreaming(bool streaming);

signals:
    void allowedChanged(bool allowed);
    void streamingChanged(bool streaming);
    void requested();

private:
    StudioReload() = default;

    bool m_allowed = true;
    bool m_streaming = false;
};
