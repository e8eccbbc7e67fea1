// Everything about the audio sources of one graph. It is created and destroyed with the SDK graph.
#pragma once
#include "Doldraven/Manager/Audio/AudioHotPlug.h"
#include "Doldraven/Manager/Audio/AudioReplacement.h"
#include "Doldraven/Manager/Audio/AudioSources.h"
#include "Doldraven/Manager/Audio/DefaultMicrophone.h"
#include "Doldraven/Manager/Audio/NoiseWatch.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"

class GraphAudio {
public:
    GraphAudio(const std::shared_ptr<SdkGraph>& graph, const GraphSettings& settings)
        : sources(graph, settings), hotPlug(sources, graph->callbacks()), noise(sources, *graph),
          replacement(sources)
    {
    }

    AudioSources sources;
    AudioHotPlug hotPlug;
    NoiseWatch noise;
    AudioReplacement replacement;
    std::optional<DefaultMicrophone> defaultMicrophone; // in the default audio graph only
};
