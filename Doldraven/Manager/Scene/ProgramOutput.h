// Owns what goes on air: the program scene, the two output graphs that recordings and streams hang on, and
// the default audio graph. It keeps the links between them right whenever one of them changes.
//
//     scene ------------> OutputGraph <------------+
//       | audio                                    +--- DefaultAudioGraph
//     twin -------------> OutputGraphVertical <----+
//
// The default audio bypasses the scenes, so a scene switch cannot interrupt the microphone.
#pragma once
#include "Doldraven/Manager/CGraphManager.h"

class SceneRegistry;

class ProgramOutput : public QObject {
    Q_OBJECT

public:
    struct Format {
        QSize size{-1, -1};
        float fps = -1;
        int channels = 2;
        bool hdr = false;
    };

    // `scenes` must outlive this object.
    explicit ProgramOutput(const SceneRegistry& scenes) : m_scenes(scenes) {}

    bool start(const Format& format);
    void stop();
    bool isStarted() const { return m_output != nullptr; }
    const Format& format() const { return m_format; }

    const QString& sceneId() const { return m_sceneId; }
    CGraphManager* scene() const { return sourceOf(false); }
    void setScene(const QString& sceneId); // empty for none; relinks the outputs

    CGraphManager* output(bool vertical) const { return (vertical ? m_outputVertical : m_output).get(); }
    CGraphManager* runOutput(bool vertical);
    bool relink();

    CGraphManager* defaultAudio() const { return m_defaultAudio.get(); }
    void setDefaultAudio(std::unique_ptr<CGraphManager> graph); // null for none
    void routeDefaultAudio();

signals:
    // The scene on air or the default audio graph may have changed, started or stopped.
    void routingChanged();

private:
    std::unique_ptr<CGraphManager> makeOutput(const QString& graphId);
    CGraphManager* sourceOf(bool vertical) const;
    bool relink(bool vertical);

    const SceneRegistry& m_scenes;
    Format m_format;
    QString m_sceneId;
    std::unique_ptr<CGraphManager> m_output;
    std::unique_ptr<CGraphManager> m_outputVertical;
    std::unique_ptr<CGraphManager> m_defaultAudio;
};
