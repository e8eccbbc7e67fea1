// The state of a controller: where to find its source.
#pragma once
#include "qvxsdk/Graph/GraphAccess.h"

namespace QVXSDK::Source::Controller {

struct SourceControllerPrivateData {
    Graph::GraphAccess& graph;
    const int sourceId;
};

} // namespace QVXSDK::Source::Controller
