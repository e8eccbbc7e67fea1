#include "helpers/QorvAigsEffect/QorvAigsEffect.h"
#include "helpers/QorvAigsEffect/kit.h"
#include "platform/log/log.h"
#include "platform/sysinfo/environment.h"
#include <cstdlib>

using namespace vc::aigs;

namespace {

std::optional<std::string> variable(const char* name)
{
    if (const char* const value = std::getenv(name)) return value;
    return vc::sysinfo::machineVariable(name);
}

} // namespace

struct CQorvAigsEffect::State {
    using Object = std::unique_ptr<void, void (*)(void*)>;

    State(std::uint32_t width, std::uint32_t height)
        : kit(variable("NVVFX_SDK_DIR").value_or("")), width(width), height(height)
    {
    }
    ~State()
    {
        for (void* const image : {mask, source, blurred})
            if (image) kit.destroyImage(image);
        for (void* const effect : {greenScreen, blur})
            if (effect) kit.destroyEffect(effect);
        if (stream) kit.destroyStream(stream);
    }

    int setUpGreenScreen(const char* modelDir);
    int setUpBlur();
    int findPerson(const std::uint8_t* frame, std::uint32_t pitch);
    int download(const void* image, Format format, std::uint8_t* pixels) const;

    const Kit kit;
    const std::uint32_t width, height;
    void *greenScreen = nullptr, *blur = nullptr, *stream = nullptr;
    void *source = nullptr, *mask = nullptr, *blurred = nullptr; // on the GPU
    bool canFindPerson = false, canBlur = false;

private:
    struct Step {
        const char* failure;
        std::function<int()> run;
    };
    static int run(std::initializer_list<Step> steps)
    {
        for (const Step& step : steps)
            if (const int status = step.run()) {
                VC_LOG(Error, "%s (status %d)", step.failure, status);
                return status;
            }
        return 0;
    }
    int allocate(Format format, void** image) const
    {
        return kit.createImage(width, height, format, Unsigned8, Interleaved, OnGpu, Alignment, image);
    }
    // An image that describes memory of the caller.
    int wrap(const std::uint8_t* pixels, std::uint32_t pitch, Format format, Object& image) const
    {
        void* created = nullptr;
        if (const int status =
                kit.createImage(0, 0, format, Unsigned8, Interleaved, OnCpu, Alignment, &created))
            return status;
        image = Object(created, kit.destroyImage);
        return kit.initImage(created, width, height, int(pitch), const_cast<std::uint8_t*>(pixels), format,
                             Unsigned8, Interleaved, OnCpu);
    }
};

int CQorvAigsEffect::State::setUpGreenScreen(const char* modelDir)
{
    if (!kit.isComplete()) {
        VC_LOG(Error, "NVIDIA's Video Effects SDK cannot be used: %s %s", kit.effects.error().c_str(),
               kit.images.error().c_str());
        return libraryMissing;
    }
    const std::string models = variable("NVVFX_MODEL_DIR").value_or(modelDir ? modelDir : "");
    const char* info = nullptr;
    const int status = run({
        {"Error creating effect NVVFX_FX_AI_GREEN_SCREEN",
         [&] { return kit.createEffect("GreenScreen", &greenScreen); }},
        {"Error setting the model path",
         [&] { return kit.setString(greenScreen, "ModelDir", models.c_str()); }},
        {"AIGS modes not found", [&] { return kit.getString(greenScreen, "Info", &info); }},
        {"Error setting the mode", [&] { return kit.setU32(greenScreen, "Mode", 0); }},
        {"Error loading the model", [&] { return kit.load(greenScreen); }},
        {"Error creating CUDA stream", [&] { return kit.createStream(&stream); }},
        {"Error setting CUDA stream", [&] { return kit.setStream(greenScreen, "CudaStream", stream); }},
        {"Error allocating the input image", [&] { return allocate(Bgr, &source); }},
        {"Error allocating the mask", [&] { return allocate(Alpha, &mask); }},
        {"Error setting input image", [&] { return kit.setImage(greenScreen, "SrcImage0", source); }},
        {"Error setting output image", [&] { return kit.setImage(greenScreen, "DstImage0", mask); }},
    });
    canFindPerson = status == 0;
    return status;
}

int CQorvAigsEffect::State::setUpBlur()
{
    const char* info = nullptr;
    const int status = run({
        {"Error creating effect NVVFX_FX_BGBLUR", [&] { return kit.createEffect("BackgroundBlur", &blur); }},
        {"BGBLUR info not found", [&] { return kit.getString(blur, "Info", &info); }},
        {"BGBLUR error setting up the cuda stream",
         [&] { return kit.setStream(blur, "CudaStream", stream); }},
        {"Error allocating the blurred image", [&] { return allocate(Bgr, &blurred); }},
        {"Error setting input image 0 for blur", [&] { return kit.setImage(blur, "SrcImage0", source); }},
        {"Error setting input image 1 for blur", [&] { return kit.setImage(blur, "SrcImage1", mask); }},
        {"Error setting output image for blur", [&] { return kit.setImage(blur, "DstImage0", blurred); }},
    });
    canBlur = status == 0;
    return status;
}

int CQorvAigsEffect::State::findPerson(const std::uint8_t* frame, std::uint32_t pitch)
{
    Object input(nullptr, nullptr);
    if (const int status = wrap(frame, pitch, Bgr, input)) return status;
    if (const int status = kit.transfer(input.get(), source, 1, stream, nullptr)) return status;
    return kit.run(greenScreen, 0);
}

int CQorvAigsEffect::State::download(const void* image, Format format, std::uint8_t* pixels) const
{
    Object output(nullptr, nullptr);
    const std::uint32_t bytesPerPixel = format == Bgr ? 3 : 1;
    if (const int status = wrap(pixels, width * bytesPerPixel, format, output)) return status;
    return kit.transfer(image, output.get(), 1, stream, nullptr);
}

CQorvAigsEffect::CQorvAigsEffect() = default;
CQorvAigsEffect::~CQorvAigsEffect() = default;

std::int32_t CQorvAigsEffect::Initialize(std::uint32_t width, std::uint32_t height, const char* modelDir)
{
    state_.reset(); // frees the GPU's memory first
    state_ = std::make_unique<State>(width, height);
    if (const int status = state_->setUpGreenScreen(modelDir)) return status;
    return state_->setUpBlur(); // the mask works without it
}

std::int32_t CQorvAigsEffect::ProcessAigsEffect(const std::uint8_t* frame, std::uint32_t pitch,
                                                std::uint8_t* mask)
{
    if (!state_ || !state_->canFindPerson) return notInitialized;
    if (const int status = state_->findPerson(frame, pitch)) return status;
    return state_->download(state_->mask, Alpha, mask);
}

std::int32_t CQorvAigsEffect::ProcessBlurEffect(const std::uint8_t* frame, std::uint32_t pitch,
                                                float strength, std::uint8_t* output)
{
    if (!state_ || !state_->canBlur) return notInitialized;
    if (const int status = state_->findPerson(frame, pitch)) return status;
    if (const int status = state_->kit.setF32(state_->blur, "Strength", strength)) return status;
    if (const int status = state_->kit.load(state_->blur)) return status;
    if (const int status = state_->kit.run(state_->blur, 0)) return status;
    return state_->download(state_->blurred, Bgr, output);
}

std::int32_t CQorvAigsEffect::UnInitialize()
{
    state_.reset();
    return 0;
}
