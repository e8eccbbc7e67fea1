// The RTMP streams of one SDK graph, each with its own encoder. The operations block and belong on one
// thread at a time; targets() may be called from any thread.
#pragma once
#include "Doldraven/Manager/Output/GraphEncoder.h"
#include <QDeadlineTimer>
#include <memory>
#include <mutex>
#include <vector>

class GraphStreams {
public:
    // Starts every target that has an address, or none.
    [[nodiscard]] OutputResult start(QVXSDK::Graph::QvxGraph* graph, const QList<StreamTargetInfo>& targets,
                                     const StreamSettings& settings);
    // Nothing is left running, whatever the result.
    bool stop();
    // Refreshes status and rate; expected twice a second. A target has failed after four unhealthy polls in a
    // row, some more if it was never live, or when the SDK says so. One whose encoder has failed is started
    // again.
    void pollStatus();
    bool checkLag();

    QList<StreamTargetInfo> targets() const;

private:
    struct Stream {
        StreamTargetInfo target;
        std::unique_ptr<GraphEncoder> encoder;
        int id = -1;
        int unhealthyPolls = 0;
        QDeadlineTimer restartPause = {};
    };

    OutputResult connectStream(Stream& stream);
    void pollStatus(Stream& stream);
    void restart(Stream& stream);
    void publishTargets();

    QVXSDK::Graph::QvxGraph* m_graph = nullptr;
    std::vector<Stream> m_streams;
    mutable std::mutex m_mutex;
    QList<StreamTargetInfo> m_published; // guarded by m_mutex
};
