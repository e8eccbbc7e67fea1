#include "Doldraven/Manager/Scene/SceneAudio.h"
#include "Doldraven/Manager/Audio/AudioEndpoint.h"
#include "Doldraven/Manager/Audio/AudioNotificationClient.h"
#include "Doldraven/Manager/Audio/AudioRules.h"
#include "Doldraven/Manager/Audio/AudioSources.h"
#include "Doldraven/Manager/Device/DeviceController.h"
#include "Doldraven/Manager/Graph/GraphSettings.h"
#include "Doldraven/Manager/Graph/InheritedSettings.h"
#include "Doldraven/Manager/Graph/SourceEvents.h"
#include "Doldraven/Manager/Scene/ProgramOutput.h"
#include "Doldraven/Manager/Scene/SceneRegistry.h"
#include "Doldraven/Manager/Scene/SceneSelection.h"

namespace {

constexpr int DolbyChannels = 6, DolbySampleRate = 48000;

// The regular audio input of the same physical device.
std::optional<AudioDeviceInfo> audioOf(const QString& containerId)
{
    for (const AudioDeviceInfo& device : DeviceManager::singleton()->getAudioDeviceList())
        if (!containerId.isEmpty() && device.strContainerId == containerId &&
            !AudioRules::isBitstreamEndpoint(device.strName))
            return device;
    return std::nullopt;
}

QString containerOf(const QString& videoDeviceId)
{
    return DeviceManager::singleton()
        ->findVideoDevice(videoDeviceId)
        .value_or(VideoDeviceInfo())
        .strContainerId;
}

bool receivesDolby(const QString& audioId)
{
    const DeviceManager* const devices = DeviceManager::singleton();
    const auto device = devices->findAudioDevice(audioId);
    const auto card = device ? devices->getDeviceController(device->strVideoDeviceId) : nullptr;
    DeviceController::StateInfo state;
    return card && card->getDeviceSourceStateInfo(state) && state.multichannelAudio;
}

// Stored with the camera, in one half of the scene.
void notePair(const QString& graphId, const QString& videoDeviceId, const QString& audioId)
{
    DeviceSettingController& camera = GraphSettings{{}, graphId}.video(videoDeviceId);
    camera.setAddAudio(true);
    camera.setAddAudioId(audioId);
}

} // namespace

SceneAudio::SceneAudio(const SceneRegistry& scenes, const SceneSelection& selection,
                       const ProgramOutput& program)
    : m_scenes(scenes), m_selection(selection), m_program(program),
      m_outputFormats(std::make_unique<AudioNotificationClient>())
{
    connect(&m_selection, &SceneSelection::editedGraphChanged, this, &SceneAudio::updateMonitoring);
    connect(&m_program, &ProgramOutput::routingChanged, this,
            [this] { AudioEndpoint::setSceneOnAir(GraphId::toHorizontal(m_program.sceneId())); });
    // Queued, because a change of scene changes the program first and the edited scene right after it.
    connect(&m_program, &ProgramOutput::routingChanged, this, &SceneAudio::updateMonitoring,
            Qt::QueuedConnection);
    connect(SourceEvents::singleton(), &SourceEvents::audioSettingsChanged, this,
            &SceneAudio::updateMonitoring);
    // Another default output may be one that the scene on air captures.
    connect(DeviceManager::singleton(), &DeviceManager::signalDeviceChanged, this,
            &SceneAudio::updateMonitoring);
    connect(DeviceManager::singleton(), &DeviceManager::dolbySourceChange, this,
            &SceneAudio::onDolbySourceChange);
    // Dolby may arrive before the card is opened, and after.
    connect(SourceEvents::singleton(), &SourceEvents::bitstreamFailed, this, [this](const QString& audioId) {
        if (receivesDolby(audioId)) reportUndecodable();
    });
}

SceneAudio::~SceneAudio() = default;

void SceneAudio::shutdown()
{
    m_outputFormats.reset();
}

void SceneAudio::watch(CGraphManager* graph)
{
    if (m_outputFormats)
        connect(m_outputFormats.get(), &AudioNotificationClient::formatChanged, graph,
                &CGraphManager::onNeedUpdateAudioSpeaker);
    connect(graph, &CGraphManager::graphStateChange, this, [this](GRAPH_STATE state) {
        if (state == GRAPH_STATE_RUNNING) updateMonitoring();
    });
    connect(graph, &CGraphManager::audioSourceAdd, this, &SceneAudio::updateMonitoring);
    connect(graph, &CGraphManager::audioSourceRemove, this, &SceneAudio::updateMonitoring);
    connect(graph, &CGraphManager::emitUpdateAudioDeviceInfo, this,
            [this, graph](const QString& containerId, const QString& audioId, bool insert, int channels,
                          int sampleRate) {
                if (!shownGraphs().contains(graph)) return;
                if (insert)
                    announcePair(graph->graphId(), audioId);
                else
                    emit pairChanged(containerId, audioId, false, channels, sampleRate);
            });
}

CGraphManager* SceneAudio::graph(const QString& graphId) const
{
    return graphId == GraphId::DefaultAudio ? m_program.defaultAudio()
                                            : m_scenes.find(GraphId::toHorizontal(graphId));
}

QList<CGraphManager*> SceneAudio::graphs() const
{
    QList<CGraphManager*> graphs = m_scenes.all();
    graphs.removeIf([](const CGraphManager* graph) { return GraphId::isVertical(graph->graphId()); });
    std::ranges::stable_sort(graphs, {}, [this](auto* graph) { return m_scenes.nameOf(graph->graphId()); });
    if (m_program.defaultAudio()) graphs.prepend(m_program.defaultAudio());
    return graphs;
}

QList<CGraphManager*> SceneAudio::shownGraphs() const
{
    QList<CGraphManager*> graphs{m_program.defaultAudio(), m_scenes.find(m_selection.sceneId())};
    graphs.removeAll(nullptr);
    return graphs;
}

// The shown graphs come first, so that a card that the old and the new scene share plays without a gap.
void SceneAudio::updateMonitoring()
{
    QList<CGraphManager*> heard = shownGraphs();
    // The computer's sound would carry the microphones of a scene on air that is only being edited.
    const QString program = GraphId::toHorizontal(m_program.sceneId());
    if (program != m_selection.sceneId() && AudioSources::monitoringEchoes(program))
        heard.removeAll(m_scenes.find(m_selection.sceneId()));
    for (CGraphManager* const graph : heard + graphs())
        graph->monitorAllAudioSourceWhenChangeGraph(heard.contains(graph));
}

void SceneAudio::stopMonitoring()
{
    for (CGraphManager* const graph : graphs()) graph->monitorAllAudioSourceWhenChangeGraph(false);
}

bool SceneAudio::isDefaultSpeakerUnused() const
{
    return !DeviceManager::singleton()->getAudioSinkDeviceList().isEmpty() &&
           std::ranges::none_of(shownGraphs(),
                                [](auto* graph) { return graph->audioSources().contains(DefaultSpeakerId); });
}

// The audio of cameras

QList<CGraphManager*> SceneAudio::halvesWith(const QString& videoDeviceId, const QString& graphId) const
{
    QList<CGraphManager*> halves{m_scenes.find(GraphId::toHorizontal(graphId)), m_scenes.twinOf(graphId)};
    halves.removeIf([&](auto* half) { return !half || !half->videoSources().contains(videoDeviceId); });
    return halves;
}

bool SceneAudio::findPair(const QString& videoDeviceId, QString& containerId, QString& audioId) const
{
    containerId = containerOf(videoDeviceId);
    audioId = audioOf(containerId).value_or(AudioDeviceInfo()).strId;
    return !audioId.isEmpty() && std::ranges::none_of(shownGraphs(), [&](auto* graph) {
        return graph->audioSources().contains(audioId);
    });
}

bool SceneAudio::addPair(const QString& graphId, const QString& videoDeviceId)
{
    const auto audio = audioOf(containerOf(videoDeviceId));
    CGraphManager* const scene = graph(graphId);
    if (!audio || !scene || settings(audio->strId, GraphId::DefaultAudio) ||
        !scene->addAudioDeviceToGraph(audio->strId))
        return false;
    notePair(graphId, videoDeviceId, audio->strId);
    return true;
}

QString SceneAudio::pairOf(const QString& graphId, const QString& videoDeviceId) const
{
    for (const CGraphManager* const half : halvesWith(videoDeviceId, graphId)) {
        const DeviceSettingController& camera = GraphSettings{{}, half->graphId()}.video(videoDeviceId);
        if (camera.getAddAudio() && settings(camera.getAddAudioId(), graphId)) return camera.getAddAudioId();
    }
    return {};
}

void SceneAudio::releasePair(const QString& graphId, const QString& videoDeviceId, const QString& audioId,
                             const QString& successorId)
{
    if (audioId.isEmpty() || !settings(audioId, graphId)) return;
    const QList<CGraphManager*> halves = halvesWith(videoDeviceId, graphId);
    if (!halves.isEmpty()) // The note may have gone with the other half.
        return notePair(halves.first()->graphId(), videoDeviceId, audioId);

    const InheritedSettings inherited(*settings(audioId, graphId));
    graph(graphId)->removeAudioDeviceFromGraph(audioId, true);
    if (!halvesWith(successorId, graphId).isEmpty() && addPair(graphId, successorId))
        AudioEndpoint::of(pairOf(graphId, successorId)).inherit(graph(graphId)->graphId(), inherited);
}

void SceneAudio::announcePair(const QString& graphId, const QString& audioId)
{
    if (!settings(audioId, graphId)) return;
    const GraphAudioSourceInfo source = graph(graphId)->audioSources().value(audioId);
    const bool dolby = source.bDolbyActive && receivesDolby(audioId);
    const int channels = dolby ? DolbyChannels : source.nChannel;
    emit pairChanged(source.strContainerId, audioId, true, source.bBuildFail ? -1 : channels,
                     dolby ? DolbySampleRate : source.nSampleRate);
}

void SceneAudio::rebuildPair(const QString& videoDeviceId)
{
    if (const auto audio = audioOf(containerOf(videoDeviceId)))
        for (CGraphManager* const graph : graphs()) graph->rebuildAudioDevice(audio->strId);
}

void SceneAudio::onDolbySourceChange(const QString&, const QString& containerId, bool dolby)
{
    const auto audio = audioOf(containerId);
    if (!audio) return;
    for (const CGraphManager* const graph : shownGraphs()) announcePair(graph->graphId(), audio->strId);

    const auto bitstream = AudioRules::siblingOf(DeviceManager::singleton()->getAudioDeviceList(), *audio);
    const auto hasFailed = [&](auto* graph) {
        return graph->audioSources().value(bitstream->strId).bBuildFail;
    };
    if (dolby && bitstream && std::ranges::any_of(graphs(), hasFailed)) reportUndecodable();
}

void SceneAudio::reportUndecodable()
{
    if (!std::exchange(m_dolbyFailureReported, true)) emit dolbyUnsupported();
}

// Look-ups

QList<AudioInputInfo> SceneAudio::inputs() const
{
    QList<AudioInputInfo> inputs;
    for (const CGraphManager* const graph : graphs()) {
        QList<OrderedSourceInfo> sources;
        graph->getOrderedAudioInfo(sources);
        for (const OrderedSourceInfo& source : std::as_const(sources)) {
            if (source.strDeviceId == NoDefaultMicId) continue;
            const QString name = settings(source.strDeviceId, graph->graphId())->getCustomName();
            inputs.append({name.isEmpty() ? source.strName : name, source.strDeviceId, graph->graphId()});
        }
    }
    return inputs;
}

std::optional<AudioInputInfo> SceneAudio::findByName(const QString& name) const
{
    std::optional<AudioInputInfo> first;
    for (const AudioInputInfo& input : inputs()) {
        if (input.strName != name) continue;
        if (input.strGraphId == m_selection.sceneId()) return input;
        if (!first) first = input;
    }
    return first;
}

QString SceneAudio::displayName(const QString& deviceId, const QString& graphId) const
{
    QString name;
    for (const AudioInputInfo& input : inputs())
        if (input.strDeviceId == deviceId &&
            (name.isEmpty() || input.strGraphId == GraphId::toHorizontal(graphId)))
            name = input.strName;
    return name;
}

const DeviceSettingController* SceneAudio::settings(const QString& deviceId, const QString& graphId) const
{
    const CGraphManager* const holder = graph(graphId.isEmpty() ? GraphId::DefaultAudio : graphId);
    if (!holder || !holder->audioSources().contains(deviceId)) return nullptr;
    return &GraphSettings{{}, holder->graphId()}.audio(deviceId);
}
