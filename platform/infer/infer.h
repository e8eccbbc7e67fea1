// Runs a trained model in the .tflite format on the processor, through XNNPACK.
//
//   infer::Model model(bytes);                      // throws infer::Error
//   fill(model.input().values);
//   model.run();
//   use(model.output(0).values);
//
// A model works on the caller's thread, one thread at a time; it keeps no reference to `bytes`. The file is
// untrusted: every offset and shape is checked while loading, so run() stays within its buffers. Only float
// models with one input and the operators in operators.cpp are supported.
#pragma once
#include "platform/api.h"
#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <stdexcept>
#include <string>
#include <vector>

namespace vc::infer {

struct VC_API Error : std::runtime_error {
    using runtime_error::runtime_error;
};

using Shape = std::vector<int>;

// A view that is valid as long as its model. The last dimension varies fastest.
struct Tensor {
    Shape shape;
    std::span<float> values;
};

// The numeric options of a custom operator, by name. A scalar is a list of one.
using CustomOptions = std::map<std::string, std::vector<double>>;

class VC_API Model {
public:
    explicit Model(std::span<const uint8_t> file);
    ~Model();

    const Tensor& input() const;
    // Throws if there is no such output.
    const Tensor& output(size_t index) const;
    // The options of each custom operator of this name, in the order of execution.
    std::vector<CustomOptions> customOptions(const std::string& name) const;

    // Reads the input and overwrites the outputs.
    void run();

private:
    struct State;
    const std::unique_ptr<State> state_;
};

} // namespace vc::infer
