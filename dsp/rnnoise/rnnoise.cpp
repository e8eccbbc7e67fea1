#include "dsp/rnnoise/rnnoise.h"
#include "rnnoise-wasm.h"
#include <algorithm>
#include <cmath>
#include <mutex>
#include <new>
#include <vector>

// The module's imports. Its linear memory never grows or moves: the initial size is enough for thousands of
// channels.
struct Z_a_instance_t {
    Z_rnnoise_instance_t code;
};
extern "C" u32 Z_aZ_a(Z_a_instance_t*, u32)
{
    return 0;
}
extern "C" void Z_aZ_b(Z_a_instance_t* self, u32 to, u32 from, u32 size)
{
    uint8_t* memory = self->code.w2c_c.data;
    memcpy(memory + to, memory + from, size);
}

// The module's export names are minified.
constexpr auto start = Z_rnnoiseZ_d;
constexpr auto initialize = Z_rnnoiseZ_e;
constexpr auto create = Z_rnnoiseZ_f;
constexpr auto allocate = Z_rnnoiseZ_g;
constexpr auto processFrame = Z_rnnoiseZ_j;

struct RnNoise::Machine : Z_a_instance_t {
    explicit Machine(size_t channels)
    {
        static std::once_flag once;
        std::call_once(once, Z_rnnoise_init_module);
        Z_rnnoise_instantiate(&code, this);
        start(&code);
        frame = allocate(&code, frameSize * sizeof(float));
        for (size_t i = 0; i < channels; ++i) states.push_back(create(&code, 0));
        if (frame && std::find(states.begin(), states.end(), 0) == states.end()) return;
        Z_rnnoise_free(&code);
        throw std::bad_alloc();
    }
    ~Machine() { Z_rnnoise_free(&code); }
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
