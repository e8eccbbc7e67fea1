// Loads an effect of each SDK. Only that makes an SDK initialise the GPU, and so shows whether the card, the
// driver and the models fit together. Every SDK call returns 0 on success.
#include "helpers/RtxCapabilityChecker/Steps.h"
#include "platform/nvidia/audiokit.h"
#include <QDir>

namespace vc::rtx {
namespace {

// Records the outcome of loading the main library.
bool noteLoaded(const nvidia::Library& library, Checker::SdkDetails& sdk, const Reporter& log)
{
    const QString name = QFileInfo(sdk.dllPath).fileName();
    sdk.dllLoaded = library.isLoaded();
    if (!sdk.dllLoaded) {
        log.error(sdk.errorMessage =
                      QString("Failed to load %1. Error: %2").arg(name, library.error().c_str()));
        return false;
    }
    log.info(name + " loaded successfully");
    for (const std::string& function : library.missing()) sdk.missingFunctions << function.c_str();
    return true;
}

bool loadDenoiser(const nvidia::AudioKit& kit, Checker::SdkDetails& sdk, const Reporter& log)
{
    void* handle = nullptr;
    if (const int status = kit.createEffect("denoiser", &handle)) {
        log.error(sdk.errorMessage = QString("Failed to create denoiser effect. Status: %1").arg(status));
        return false;
    }
    const nvidia::AudioKit::Effect effect(handle, kit.destroyEffect);
    if (const int status = kit.setString(handle, "model_path", QFile::encodeName(sdk.modelPath)))
        log.warning(QString("Failed to set model path. Status: %1").arg(status));
    if (const int status = kit.load(handle)) {
        sdk.errorMessage =
            QString("Failed to load effect. Status: %1. This might indicate GPU or driver incompatibility.")
                .arg(status);
        log.warning(sdk.errorMessage);
        return false;
    }
    log.info("SDK effect loaded successfully");
    return true;
}

// Of several models, one suits the card.
bool testAudioSdkFunctionality(const nvidia::AudioKit& kit, Checker::SdkDetails& sdk, const Reporter& log)
{
    return std::ranges::any_of(kit.models(), [&](const std::filesystem::path& model) {
        sdk.modelPath = QString::fromStdString(model);
        if (!QFile::exists(sdk.modelPath))
            log.warning(sdk.errorMessage = "AI model file not found: " + sdk.modelPath);
        return loadDenoiser(kit, sdk, log);
    });
}

using Handle = std::unique_ptr<void, void (*)(void*)>;

// The optional library that allocates images on the GPU.
class ImageKit {
public:
    ImageKit(const QString& path, const Reporter& log) : m_library(path.toStdString())
    {
        m_library.resolve(m_create, "NvCVImage_Create");
        m_library.resolve(m_alloc, "NvCVImage_Alloc");
        m_library.resolve(m_destroy, "NvCVImage_Destroy");
        if (!QFile::exists(path))
            log.warning("libNVCVImage.so not found at " + path);
        else if (!m_library.isLoaded())
            log.warning("Failed to load libNVCVImage.so from " + path);
        else if (!isComplete())
            log.warning("Some NvCVImage functions failed to load");
    }

    // A source and a destination image, or none.
    std::vector<Handle> allocatePair(const Reporter& log) const
    {
        if (!isComplete()) {
            log.warning("NvCVImage functions not available, cannot allocate GPU memory");
            return {};
        }
        constexpr int Bgr = 5, Float32 = 7, Planar = 1, OnGpu = 1, Alignment = 1;
        constexpr struct {
            const char* role;
            unsigned width, height;
        } wanted[] = {{"source", 640, 360}, {"destination", 1280, 720}};

        std::vector<Handle> images;
        for (const auto& [role, width, height] : wanted) {
            void* image = nullptr;
            if (const int status = m_create(width, height, Bgr, Float32, Planar, OnGpu, Alignment, &image);
                status || !image) {
                log.warning(QString("Failed to create %1 image, status=%2").arg(role).arg(status));
                return {};
            }
            images.emplace_back(image, m_destroy);
            if (const int status = m_alloc(image, width, height, Bgr, Float32, Planar, OnGpu, Alignment)) {
                log.warning(QString("Failed to allocate %1 image, status=%2").arg(role).arg(status));
                return {};
            }
        }
        return images;
    }

private:
    bool isComplete() const { return m_library.missing().empty(); }

    nvidia::Library m_library;
    int (*m_create)(unsigned width, unsigned height, int format, int type, unsigned layout, unsigned memory,
                    unsigned alignment, void** image);
    int (*m_alloc)(void* image, unsigned width, unsigned height, int format, int type, unsigned layout,
                   unsigned memory, unsigned alignment);
    void (*m_destroy)(void* image);
};

class VideoKit {
public:
    explicit VideoKit(const QString& path) : m_library(path.toStdString())
    {
        void (*unused)();
        m_library.resolve(m_createEffect, "NvVFX_CreateEffect");
        m_library.resolve(m_setU32, "NvVFX_SetU32");
        m_library.resolve(m_setString, "NvVFX_SetString");
        m_library.resolve(unused, "NvVFX_SetFloat");
        m_library.resolve(m_load, "NvVFX_Load");
        m_library.resolve(unused, "NvVFX_Run");
        m_library.resolve(m_destroyEffect, "NvVFX_DestroyEffect");
        m_library.resolve(m_getString, "NvVFX_GetString");
        m_library.resolve(m_setF32, "NvVFX_SetF32");
        m_library.resolve(unused, "NvVFX_SetObject");
        m_library.resolve(m_setImage, "NvVFX_SetImage");
    }

    const nvidia::Library& library() const { return m_library; }
    static bool isRequired(const QString& function)
    {
        return function == "NvVFX_CreateEffect" || function == "NvVFX_Load" ||
               function == "NvVFX_DestroyEffect";
    }

    // Those of the effects that can be tried which the SDK says it has.
    QStringList candidates() const
    {
        const char* info = nullptr;
        const int status = m_getString ? m_getString(nullptr, "Info", &info) : -1;
        if (status || !info) {
            qWarning() << "NvVFX_GetString('Info') failed, status=" << status;
            return {};
        }
        qInfo() << "[NvVFX Info]" << info;
        QStringList names{"SuperRes", "Denoising"};
        names.removeIf(
            [info](const QString& name) { return !QString(info).contains(name, Qt::CaseInsensitive); });
        return names;
    }

    // Needs the required functions; a missing optional one only skips its step.
    bool loads(const QString& name, const QString& models, const ImageKit& imageKit,
               const Reporter& log) const
    {
        log.info("Testing effect: " + name);
        void* handle = nullptr;
        if (const int status = m_createEffect(name.toUtf8(), &handle); status || !handle) {
            log.warning(QString("CreateEffect failed for %1 (status=%2)").arg(name).arg(status));
            return false;
        }
        const Handle effect(handle, m_destroyEffect);
        if (m_setString && m_setString(handle, "ModelDir", QFile::encodeName(models)) != 0)
            log.warning("Unable to set model path, using default SDK search path.");

        std::vector<Handle> images;
        if (setParameter(handle, name)) images = imageKit.allocatePair(log);
        if (!images.empty() && m_setImage) {
            const int source = m_setImage(handle, "SrcImage0", images[0].get());
            const int destination = m_setImage(handle, "DstImage0", images[1].get());
            qInfo() << "SetImage SrcImage0=" << source << " DstImage0=" << destination;
        }

        if (const int status = m_load(handle)) {
            log.warning(QString("Failed to load effect '%1' (status=%2)").arg(name).arg(status));
            return false;
        }
        log.info(QString("Effect '%1' loaded successfully").arg(name));
        return true;
    }

private:
    // Returns false if the setter is missing.
    bool setParameter(void* effect, const QString& name) const
    {
        if (name == "SuperRes" && m_setU32)
            m_setU32(effect, "Mode", 1);
        else if (name == "Denoising" && m_setF32)
            m_setF32(effect, "Strength", 0.3f);
        else
            return false;
        return true;
    }

    nvidia::Library m_library;
    int (*m_createEffect)(const char* name, void** effect);
    int (*m_setU32)(void* effect, const char* name, unsigned value);
    int (*m_setF32)(void* effect, const char* name, float value);
    int (*m_setString)(void* effect, const char* name, const char* value);
    int (*m_getString)(void* effect, const char* name, const char** value);
    int (*m_setImage)(void* effect, const char* name, void* image);
    int (*m_load)(void* effect);
    void (*m_destroyEffect)(void* effect);
};

} // namespace

bool tryAudioSdk(Checker::SdkDetails& sdk, const Reporter& log)
{
    const nvidia::AudioKit kit(sdk.sdkPath.toStdString());
    if (!noteLoaded(kit.library(), sdk, log)) return false;
    for (const QString& function : std::as_const(sdk.missingFunctions))
        log.error("Failed to load function: " + function);
    if (!sdk.missingFunctions.isEmpty()) {
        sdk.errorMessage = "Missing SDK functions: " + sdk.missingFunctions.join(", ");
        return false;
    }
    log.info("All SDK functions loaded successfully");
    return testAudioSdkFunctionality(kit, sdk, log);
}

bool tryVideoSdk(Checker::SdkDetails& sdk, const Reporter& log)
{
    const QDir root(sdk.sdkPath);
    const VideoKit kit(sdk.dllPath);
    if (!noteLoaded(kit.library(), sdk, log)) return false;
    const ImageKit imageKit(root.filePath("libNVCVImage.so"), log);

    QStringList required;
    for (const QString& function : std::as_const(sdk.missingFunctions)) {
        if (VideoKit::isRequired(function)) {
            required << function;
            log.error("Failed to load required Video SDK function: " + function);
        } else {
            log.warning("Optional Video SDK function missing: " + function);
        }
    }
    if (!required.isEmpty()) {
        sdk.errorMessage = "Missing required Video SDK functions: " + required.join(", ");
        return false;
    }
    log.info("Video SDK functions validated");

    sdk.modelPath = root.filePath("models");
    const QStringList candidates = kit.candidates();
    if (candidates.isEmpty()) log.warning("No supported Video Effects detected in SDK Info.");
    return std::ranges::any_of(
        candidates, [&](const QString& name) { return kit.loads(name, sdk.modelPath, imageKit, log); });
}

} // namespace vc::rtx
