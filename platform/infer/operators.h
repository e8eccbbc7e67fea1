// Turns one operator of a model into a step that can be run.
#pragma once
#include "platform/infer/reader.h"
#include <functional>

namespace vc::infer {

struct Operand {
    const TensorInfo* info = nullptr;
    float* data = nullptr; // null for integer constants
    bool constant = false;

    const Shape& shape() const { return info->shape; }
    size_t count() const { return info->count; }
};

struct Node {
    const OperatorInfo& info;
    std::vector<Operand> inputs;
    Operand output; // never shares memory with an input
};

using Step = std::function<void()>;

// Throws Error if the operator is unknown or its operands do not fit. The step keeps only the data pointers.
Step makeStep(const Node& node);

} // namespace vc::infer
