#include "Doldraven/Manager/Virtual/VirtualDevices.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "Doldraven/Manager/Scene/ProgramOutput.h"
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

std::shared_ptr<SdkGraph> ifRunning(const CGraphManager* graph)
{
    return graph && graph->isGraphRunning() ? graph->sdkGraph() : nullptr;
}

} // namespace

// The one sink of a device, in whichever graph.
class VirtualDevices::Sink {
public:
    using Add = QvxResult (Graph::QvxGraph::*)(const char*, int&);
    using Remove = QvxResult (Graph::QvxGraph::*)(int);

    Sink(Add add, Remove remove) : m_add(add), m_remove(remove) {}

    bool isIn(const std::shared_ptr<SdkGraph>& graph) const { return graph == m_graph; }

    void moveTo(const std::shared_ptr<SdkGraph>& graph, const std::string& deviceId)
    {
        if (isIn(graph)) return;
        if (m_graph) check((m_graph->api().*m_remove)(m_sinkId), "remove", deviceId);
        m_graph.reset();
        if (graph && check((graph->api().*m_add)(deviceId.c_str(), m_sinkId), "add", deviceId))
            m_graph = graph;
    }

private:
    static bool check(QvxResult result, const char* action, const std::string& deviceId)
    {
        if (result != SUCCESS)
            UI_LOG(Error) << "Cannot" << action << "the sink of" << deviceId.c_str() << "result =" << result;
        return result == SUCCESS;
    }

    const Add m_add;
    const Remove m_remove;
    std::shared_ptr<SdkGraph> m_graph;
    int m_sinkId = -1;
};

VirtualDevices::VirtualDevices(const ProgramOutput& program)
    : m_program(program), m_cameraSink(std::make_unique<Sink>(&Graph::QvxGraph::addVirtualVideoSink,
                                                              &Graph::QvxGraph::removeVirtualVideoSink)),
      m_microphoneSink(std::make_unique<Sink>(&Graph::QvxGraph::addVirtualAudioSink,
                                              &Graph::QvxGraph::removeVirtualAudioSink))
{
    connect(&program, &ProgramOutput::routingChanged, this, &VirtualDevices::route);
    connect(VirtualCameraEventHandler::singleton(), &VirtualCameraEventHandler::clientRunningChanged, this,
            [this](bool running) {
                m_clientRunning = running;
                if (running) route();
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
    route();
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
    m_microphone = std::make_unique<vc::microphone::Lease>(m_microphoneId);
    route();
    return true;
}

void VirtualDevices::deleteVirtualAudioDevice()
{
    if (!std::exchange(m_microphone, nullptr)) return;
    route();
    m_worker.wait();
    std::ignore = AudioManager::stopService(); // destroys the device
}

void VirtualDevices::route()
{
    const std::shared_ptr<SdkGraph> scene = ifRunning(m_program.scene());
    const std::shared_ptr<SdkGraph> output = ifRunning(m_program.output(false));
    const bool hasVideo = scene && scene->api().getGraphFeature().mVideo.mEnabled;
    m_worker.post([this, video = m_hasCamera && hasVideo ? scene : nullptr, clientRunning = m_clientRunning,
                   audio = !m_microphone ? nullptr
                           : output      ? output
                                         : scene,
                   microphoneId = m_microphoneId] {
        m_microphoneSink->moveTo(audio, microphoneId);
        // The sink outlasts its client until the scene changes, so a client that reopens sees no placeholder.
        const bool wanted =
            m_cameraSink->isIn(video) || clientRunning || VirtualCameraEventHandler::isVirtualCameraRunning();
        m_cameraSink->moveTo(wanted ? video : nullptr, CameraId);
    });
}
