// One encoder of an SDK graph, destroyed with this object. Remove its recording or stream first.
#pragma once
#include "Doldraven/Manager/Output/EncoderChoice.h"
#include "Doldraven/Manager/Output/EncoderLagDetector.h"
#include <qvxsdk/Graph/QvxGraph.h>

class GraphEncoder {
public:
    explicit GraphEncoder(QVXSDK::Graph::QvxGraph& graph) : m_graph(graph) {}
    ~GraphEncoder();
    Q_DISABLE_COPY_MOVE(GraphEncoder)

    // Fails with the plan's own result if the plan has no encoder.
    [[nodiscard]] OutputResult create(const EncoderPlan& plan);
    int id() const { return m_id; }
    // Call once a second.
    bool checkLag();

private:
    QVXSDK::Graph::QvxGraph& m_graph;
    int m_id = -1;
    double m_fps = 0;
    EncoderLagDetector m_lag;
};
