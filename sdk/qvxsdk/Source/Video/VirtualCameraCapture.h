#pragma once
#include "qvxsdk/Pipeline/Chain.h"

namespace QVXSDK::Source {

// Begins the chain with a source for another program's virtual camera, given by its PipeWire node.
void addVirtualCamera(Chain& chain, const std::string& node);

} // namespace QVXSDK::Source
