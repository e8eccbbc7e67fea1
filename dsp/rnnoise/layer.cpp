// The GRU layers take half of the network's time, because WebAssembly accumulates one product at a time. Here
// all neurons of a layer are accumulated in parallel, which nearly doubles the overall speed.
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstring>

struct Layer { // the layout in linear memory; the first three are addresses there
    uint32_t biases, inputWeights, stateWeights;
    int32_t inputs, neurons, activation;
};
enum Activation { hyperbolic = 0, logistic = 1 }; // 2: rectified
constexpr int mostNeurons = 96;
constexpr float scale = 1 / 256.0f; // of the weights

static void add(float* __restrict sums, const int8_t* __restrict weights, int count, float value)
{
    for (int i = 0; i < count; ++i) sums[i] += float(weights[i]) * value;
}

static float sigmoid(float x)
{
    return 1 / (1 + std::exp(-x));
}

static float activate(float x, int activation)
{
    return activation == hyperbolic ? std::tanh(x) : activation == logistic ? sigmoid(x) : std::max(x, 0.0f);
}

/// Called by the generated code, see CMakeLists.txt.
extern "C" void runLayer(uint8_t* memory, uint32_t layerAt, uint32_t stateAt, uint32_t inputAt)
{
    Layer layer;
    memcpy(&layer, memory + layerAt, sizeof(layer));
    const int n = std::min(layer.neurons, mostNeurons), row = 3 * n;
    const auto* biases = reinterpret_cast<const int8_t*>(memory + layer.biases);
    const auto* inputWeights = reinterpret_cast<const int8_t*>(memory + layer.inputWeights);
    const auto* stateWeights = reinterpret_cast<const int8_t*>(memory + layer.stateWeights);
    const auto* input = reinterpret_cast<const float*>(memory + inputAt);
    auto* state = reinterpret_cast<float*>(memory + stateAt);

    // Per neuron: the update gate, the reset gate and the candidate value.
    float keep[3 * mostNeurons];
    float *const see = keep + n, *const next = keep + 2 * n;
    std::copy_n(biases, row, keep);
    for (int i = 0; i < layer.inputs; ++i) add(keep, inputWeights + row * i, row, input[i]);
    for (int i = 0; i < n; ++i) add(keep, stateWeights + row * i, 2 * n, state[i]);
    std::transform(keep, next, keep, [](float sum) { return sigmoid(sum * scale); });
    for (int i = 0; i < n; ++i) add(next, stateWeights + row * i + 2 * n, n, state[i] * see[i]);
    for (int i = 0; i < n; ++i)
        state[i] = std::lerp(activate(next[i] * scale, layer.activation), state[i], keep[i]);
}
