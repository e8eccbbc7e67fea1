// What a controller knows: where to look for its source.
#pragma once
#include "qvxsdk/Graph/GraphAccess.h"

namespace QVXSDK::Source::Controller {

struct SourceControllerPrivateData {
    Graph::GraphAccess& graph;
    const int sourceId;
};

} // namespace QVXSDK::Source::Controller
