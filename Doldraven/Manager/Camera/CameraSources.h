// The camera sources of one graph, fill copies included.
#pragma once
#include "Doldraven/Manager/Camera/CameraSource.h"
#include <map>

class CameraSources {
public:
    // `sources` must outlive this object.
    explicit CameraSources(VideoSources& sources) : m_sources(sources) {}
    ~CameraSources();

    VideoSources& videoSources() const { return m_sources; }
    bool contains(const QString& id) const { return m_cameras.contains(id); }

    // A fill copy needs its camera in this graph.
    bool add(const QString& id);
    bool remove(const QString& id, bool deleteSetting, bool notify); // with its fill copies
    bool restoreOneOf(const QStringList& storedIds);                 // false when there is none left to add

private:
    void restoreFillCopiesOf(const QString& id);

    VideoSources& m_sources;
    std::map<QString, std::unique_ptr<CameraSource>> m_cameras;
};
