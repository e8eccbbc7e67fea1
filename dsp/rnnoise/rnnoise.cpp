#include "dsp/rnnoise/rnnoise.h"
#include "rnnoise-wasm.h"
#include <algorithm>
#include <cmath>
#include <new>
#include <vector>

// The module's imports. Its linear memory never grows or moves: the initial size is enough for thousands of
// channels.
struct w2c_a {
    w2c_rnnoise code;
};
extern "C" u32 w2c_a_a(w2c_a*, u32)
{
    return 0;
}
extern "C" void w2c_a_b(w2c_a* self, u32 to, u32 from, u32 size)
{
    uint8_t* memory = self->code.w2c_c.data;
    memcpy(memory + to, memory + from, size);
}

// The module's export names are minified.
constexpr auto start = w2c_rnnoise_d;
constexpr auto initialize = w2c_rnnoise_e;
constexpr auto create = w2c_rnnoise_f;
constexpr auto allocate = w2c_rnnoise_g;
constexpr auto processFrame = w2c_rnnoise_j;

struct RnNoise::Machine : w2c_a {
    explicit Machine(size_t channels)
    {
        wasm2c_rnnoise_instantiate(&code, this);
        start(&code);
        frame = allocate(&code, frameSize * sizeof(float));
        for (size_t i = 0; i < channels; ++i) states.push_back(create(&code, 0));
        if (frame && std::find(states.begin(), states.end(), 0) == states.end()) return;
        wasm2c_rnnoise_free(&code);
        throw std::bad_alloc();
    }
    ~Machine() { wasm2c_rnnoise_free(&code); }
    Machine(const Machine&) = delete;

    u32 frame; // addresses in linear memory
    std::vector<u32> states;
};

RnNoise::RnNoise(size_t channels) : machine_(std::make_unique<Machine>(channels)) {}
RnNoise::~RnNoise() = default;

void RnNoise::process(Frame samples, size_t channel)
{
    constexpr float scale = 32768; // the scale of the training data
    auto* frame = reinterpret_cast<float*>(machine_->code.w2c_c.data + machine_->frame);
    const u32 state = machine_->states.at(channel);
    for (size_t i = 0; i < frameSize; ++i) frame[i] = samples[i] * scale;
    processFrame(&machine_->code, state, machine_->frame, machine_->frame);
    for (size_t i = 0; i < frameSize; ++i) samples[i] = frame[i] / scale;
    if (std::all_of(samples.begin(), samples.end(), [](float s) { return std::isfinite(s); })) return;
    // A non-finite sample would stay in the recurrent state for ever.
    std::fill(samples.begin(), samples.end(), 0.0f);
    initialize(&machine_->code, state, 0);
}
