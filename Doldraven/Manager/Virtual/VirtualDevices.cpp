#include "Doldraven/Manager/Virtual/VirtualDevices.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "Doldraven/Manager/Scene/ProgramOutput.h"
#include "Doldraven/Manager/Virtual/MicrophoneMix.h"
#include "Doldraven/Manager/Virtual/VirtualCameraEventHandler.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "apo/microphone/lease.h"
#include "filters/virtualcamera.h"
#include "ui/AutoLogger.h"
#include <qvxsdk/VirtualDevice/Manager/QvxVirtualAudioDeviceManager.h>
#include <qvxsdk/VirtualDevice/Manager/QvxVirtualVideoDeviceManager.h>

using namespace QVXSDK;
using AudioManager = VirtualDevice::Manager::QvxVirtualAudioDeviceManager;
using VideoManager = VirtualDevice::Manager::QvxVirtualVideoDeviceManager;

namespace {

const std::string CameraId(vc::virtualcamera::cameraId);
constexpr char DefaultMicrophoneId[] = "Vireocast Virtual Microphone";

VirtualDevice::QvxVirtualVideoDeviceProperty cameraFormats()
{
    constexpr QvxResolution sizes[] = {{3840, 2160}, {2560, 1440}, {1920, 1080}, {1280, 720}, {640, 360},
                                       {2160, 3840}, {1440, 2560}, {1080, 1920}, {720, 1280}, {360, 640}};
    VirtualDevice::QvxVirtualVideoDeviceProperty property;
    for (const QvxVideoFormat format : {VIDEO_FORMAT_YUY2, VIDEO_FORMAT_BGRA})
        for (const QvxResolution& size : sizes)
            for (const unsigned fps : {60, 30}) property.addSupportedProperty(format, size, {fps, 1});
    return property;
}

} // namespace

// The camera's one sink, in whichever graph.
class VirtualDevices::CameraSink {
public:
    bool isIn(const std::shared_ptr<SdkGraph>& graph) const { return graph == m_graph; }

    void moveTo(const std::shared_ptr<SdkGraph>& graph)
    {
        if (isIn(graph)) return;
        if (m_graph) check(m_graph->api().removeVirtualVideoSink(m_sinkId), "remove");
        m_graph.reset();
        if (graph && check(graph->api().addVirtualVideoSink(CameraId.c_str(), m_sinkId), "add"))
            m_graph = graph;
    }

private:
    static bool check(QvxResult result, const char* action)
    {
        if (result != SUCCESS)
            UI_LOG(Error) << "Cannot" << action << "the virtual camera's sink, result =" << result;
        return result == SUCCESS;
    }

    std::shared_ptr<SdkGraph> m_graph;
    int m_sinkId = -1;
};

bool VirtualDevices::isOwnCamera(const QString& deviceName)
{
    return deviceName.contains("Vireocast", Qt::CaseInsensitive) ||
           deviceName == GlobalSettingController::getInstance()->getVirtualCamName();
}

VirtualDevices::VirtualDevices(const ProgramOutput& program)
    : m_program(program), m_cameraSink(std::make_unique<CameraSink>())
{
    connect(&program, &ProgramOutput::routingChanged, this, [this] {
        routeCamera();
        if (m_mix) m_mix->follow(m_program);
    });
    connect(VirtualCameraEventHandler::singleton(), &VirtualCameraEventHandler::clientRunningChanged, this,
            [this](bool running) {
                m_clientRunning = running;
                if (running) routeCamera();
            });
}

VirtualDevices::~VirtualDevices() = default;

bool VirtualDevices::createVirtualVideoDevice()
{
    const AutoLogger trace("VirtualDevices::createVirtualVideoDevice");
    if (m_hasCamera) return false;
    if (const QvxResult result =
            VideoManager::createDevice(CameraId.c_str(), CameraId.c_str(), cameraFormats())) {
        UI_LOG(Error) << "create virtual video device fail, result =" << result;
        return false;
    }
    m_worker.post([] {
        if (!vc::virtualcamera::startHost())
            UI_LOG(Error) << "Cannot start the virtual camera's host process";
    });
    return m_hasCamera = true;
}

void VirtualDevices::deleteVirtualVideoDevice()
{
    if (!std::exchange(m_hasCamera, false)) return;
    m_clientRunning = false;
    routeCamera();
    m_worker.wait();
    std::ignore = VideoManager::destroyDevice(CameraId.c_str()); // fails only for a device that is gone
}

bool VirtualDevices::createVirtualAudioDevice()
{
    const AutoLogger trace("VirtualDevices::createVirtualAudioDevice");
    if (m_microphone) return false;
    auto* const settings = GlobalSettingController::getInstance();
    if (settings->getVirtualMicId().isEmpty()) settings->setVirtualMicId(DefaultMicrophoneId);
    const QString id = settings->getVirtualMicId();
    m_microphoneId = id.toStdString();

    VirtualDevice::QvxVirtualAudioDeviceProperty property;
    property.addSupportedProperty(AUDIO_FORMAT_S16LE, 48000, 2);
    std::ignore = AudioManager::startService(); // fails only when it runs already
    if (const QvxResult result =
            AudioManager::createDevice(m_microphoneId.c_str(), id.toStdWString().c_str(), property)) {
        UI_LOG(Error) << "create virtual audio device fail, result =" << result;
        return false;
    }
    m_microphone = std::make_unique<vc::microphone::Lease>(m_microphoneId, [this](bool captured) {
        QMetaObject::invokeMethod(
            this, [=, this] { setMicrophoneCaptured(captured); }, Qt::QueuedConnection);
    });
    return true;
}

void VirtualDevices::deleteVirtualAudioDevice()
{
    if (!std::exchange(m_microphone, nullptr)) return;
    m_mix.reset();
    std::ignore = AudioManager::stopService(); // destroys the device
}

void VirtualDevices::setMicrophoneCaptured(bool captured)
{
    m_mix = captured && m_microphone ? MicrophoneMix::create(m_microphoneId) : nullptr;
    if (m_mix) m_mix->follow(m_program);
}

void VirtualDevices::routeCamera()
{
    const CGraphManager* const scene = m_program.scene();
    const bool hasVideo =
        scene && scene->isGraphRunning() && scene->sdkGraph()->api().getGraphFeature().mVideo.mEnabled;
    if (hasVideo) {
        const QSize canvas = scene->canvasSize();
        vc::virtualcamera::store().set(vc::virtualcamera::uprightKey, canvas.height() > canvas.width());
    }
    m_worker.post([this, video = m_hasCamera && hasVideo ? scene->sdkGraph() : nullptr,
                   clientRunning = m_clientRunning] {
        // The sink outlasts its client until the scene changes, so a client that reopens sees no placeholder.
        const bool wanted =
            m_cameraSink->isIn(video) || clientRunning || VirtualCameraEventHandler::isVirtualCameraRunning();
        m_cameraSink->moveTo(wanted ? video : nullptr);
    });
}
