#include "Doldraven/mainwindow/Scenes/SceneList.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Editors/SceneEditor.h"
#include "Doldraven/UiController/Audio/SoundTexts.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/mainwindow/Scenes/SceneStrip.h"
#include "ui/AutoLogger.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include <QLocale>
#include <QUuid>

namespace {

CSceneManager* manager()
{
    return CSceneManager::singleton();
}

bool isSceneId(const QString& id)
{
    return !id.isEmpty() && !GraphId::isOutput(id) && !GraphId::isVertical(id) && id != GraphId::Main &&
           id != GraphId::DefaultAudio;
}

} // namespace

SceneList::SceneList(SceneStrip& strip) : m_strip(strip)
{
    const auto tellIfUnavailable = [&strip](bool done) {
        if (!done)
            MessageDialog::notify(strip.window(), PRODUCT_DISPLAY_NAME, uiText("LAB_SCENE_UNAVAILABLE"));
    };
    connect(&strip, &SceneStrip::sceneChosen, this,
            [=, this](const QString& id) { tellIfUnavailable(select(id)); });
    connect(&strip, &SceneStrip::addRequested, this, [=, this] { tellIfUnavailable(create(newSceneId())); });
    connect(&strip, &SceneStrip::removeRequested, this, &SceneList::confirmAndRemove);
    connect(&strip, &SceneStrip::reordered, manager(), &CSceneManager::setSceneOrder);
    connect(manager(), &CSceneManager::sceneOrderChanged, this,
            [this] { m_strip.showScenes(manager()->getSceneOrder()); });
    connect(&strip, &SceneStrip::showsThumbnailsChanged, this, &SceneList::updateThumbnails);
}

QString SceneList::newSceneId()
{
    return QUuid::createUuid().toString();
}

void SceneList::build(const QString& sceneId)
{
    const AutoLogger trace("SceneList::build");
    CSceneManager* const scenes = manager();
    scenes->addGraph(sceneId);
    QWidget* const thumbnail = m_strip.thumbnailOf(sceneId);
    const int order = int(scenes->getSceneOrder().indexOf(sceneId)) + 1;

    CGraphManager* graph = scenes->getGraph(sceneId);
    const QSize canvas = scenes->getMainGraphSize();
    if (graph && graph->createGraph(thumbnail, canvas.width(), canvas.height(), scenes->getMainGraphFps(),
                                    scenes->isMainGraphHdr(), scenes->getAudioChannel(), order)) {
        graph->runGraph(drawsThumbnails());
    }
    if (!graph || !graph->isGraphRunning()) UI_LOG(Error) << "Cannot start the scene" << sceneId;
    emit countChanged(int(graphs().size()));
}

bool SceneList::create(const QString& sceneId)
{
    if (!isSceneId(sceneId) || manager()->getGraph(sceneId) ||
        manager()->getSceneOrder().size() >= CSceneManager::MaxScenes)
        return false;
    build(sceneId);
    emit created(sceneId);
    if (select(sceneId)) return true;
    discard(sceneId);
    return false;
}

bool SceneList::remove(const QString& sceneId)
{
    const QStringList ids = manager()->getSceneOrder();
    const qsizetype position = ids.indexOf(sceneId);
    if (position < 0 || ids.size() == 1) return false;

    // A neighbour follows. Rather not an empty scene, which would show the audience a black picture, nor the
    // edited one, which may not be ready for it. The one on air is edited only if there is no other.
    const QString edited = manager()->getPreviousGraphHorizontalId();
    const QString program = manager()->getCurrenMainGraphId();
    QStringList successors = ids;
    successors.removeAt(position);
    std::ranges::sort(successors, {}, [&](const QString& id) {
        const qsizetype steps = ids.indexOf(id) - position;
        return std::tuple(id == program, SceneEditor(id).sources().isEmpty(), id == edited, steps < 0,
                          std::abs(steps));
    });

    // Another scene goes on air first, so that a recording or stream never lacks one.
    const auto succeeds = [&](bool (SceneList::*choose)(const QString&)) {
        return std::ranges::any_of(successors, std::bind_front(choose, this));
    };
    if (sceneId == edited && !succeeds(&SceneList::select)) return false;
    if (sceneId == program) {
        if (!succeeds(&SceneList::setProgram)) return false;
        if (sceneId != edited) select(edited); // a scene that goes on air is the edited one, too
    }
    discard(sceneId);
    return true;
}

// An empty scene that is not on air goes without a question.
void SceneList::confirmAndRemove(const QString& sceneId)
{
    QStringList sources;
    bool endsRecording = false;
    const QStringList halves{sceneId, GraphId::toVertical(sceneId)};
    for (const SceneEditor& scene : {SceneEditor(halves[0]), SceneEditor(halves[1])}) {
        if (!scene.graph()) continue;
        for (const OrderedSourceInfo& source : scene.sources()) {
            if (!SceneEditor::isFillCopy(source)) sources << scene.nameOf(source);
            endsRecording |= manager()->endsDeviceRecording(source.strDeviceId, halves);
        }
        for (const GraphAudioSourceInfo& source : scene.graph()->audioSources())
            if (source.strMainDeviceId.isEmpty())
                sources << SoundTexts::nameOf(AudioEditor{scene.graph()->graphId(), source.strDeviceId});
    }
    sources.removeDuplicates();
    const bool isOnAir = sceneId == manager()->getCurrenMainGraphId();
    if (sources.isEmpty() && !isOnAir) {
        remove(sceneId);
        return;
    }

    MessageDialog* question =
        MessageDialog::create(m_strip.window(), uiText(endsRecording ? "LAB_HINT" : "LAB_DELETE_SCENE"));
    if (endsRecording)
        question->setText(uiText("LAB_DELET_SCENE_WILL_STOP_SD_RECORD"));
    else
        question->setText(uiText("LAB_DELETE_SCENE_CONTENT"),
                          QLocale(Texts::language()).createSeparatedList(sources),
                          isOnAir ? uiText("LAB_DELETE_SCENE_ON_AIR") : QString());
    question->setButtonInfo(true, uiText(endsRecording ? "LAB_OK" : "LAB_DELETE"), true,
                            uiText("LAB_BTN_CANCEL"));
    connect(question, &QDialog::accepted, this, [this, sceneId] { remove(sceneId); });
    question->open();
}

void SceneList::discard(const QString& sceneId)
{
    const QString name = manager()->getSceneName(sceneId);
    manager()->removeGraph(sceneId, true);
    emit removed(sceneId, name);
    emit countChanged(int(manager()->getSceneOrder().size()));
}

bool SceneList::select(const QString& sceneId)
{
    CSceneManager* const scenes = manager();
    if (!scenes->getSceneOrder().contains(sceneId)) return false;
    const bool selected = m_editScreen ? scenes->setCurrentPreviousGraph(sceneId) : setProgram(sceneId);
    m_strip.showCurrent(scenes->getPreviousGraphHorizontalId());
    return selected;
}

bool SceneList::putOnAir(const QString& sceneId)
{
    const QString former = manager()->getCurrenMainGraphId();
    if (!m_editScreen || sceneId == former) return select(sceneId);
    if (!manager()->getSceneOrder().contains(sceneId) || !setProgram(sceneId)) return false;
    select(former);
    return true;
}

void SceneList::transition()
{
    putOnAir(manager()->getPreviousGraphHorizontalId());
}

void SceneList::restoreSelection()
{
    const auto* settings = GlobalSettingController::getInstance();
    const QString stored = settings->getCurrentScene(settings->getCurrentProfile());
    if (!setProgram(stored)) setProgram(manager()->getSceneOrder().first());
    m_strip.showCurrent(manager()->getCurrenMainGraphId());
    if (m_editScreen) startEditing();
}

void SceneList::setEditScreen(QWidget* screen)
{
    if (std::exchange(m_editScreen, screen) == screen) return;
    CSceneManager* const scenes = manager();
    scenes->stopPreviousGraph();
    if (screen)
        startEditing();
    else
        select(scenes->getCurrenMainGraphId());
    markProgram();
    emit directorModeChanged();
}

// Outside director mode, the selected scene is the one on air.
void SceneList::markProgram()
{
    m_strip.markOnAir(m_editScreen ? manager()->getCurrenMainGraphId() : QString());
}

bool SceneList::setProgram(const QString& sceneId)
{
    if (!manager()->setCurrentGraph(sceneId, nullptr, false)) return false;
    markProgram();
    emit programChanged();
    return true;
}

void SceneList::startEditing()
{
    CSceneManager* const scenes = manager();
    const auto* settings = GlobalSettingController::getInstance();
    if (!scenes->startPrviousGraph(m_editScreen)) return;
    if (!select(settings->getCurrentPreviousScene(settings->getCurrentProfile())))
        select(scenes->getCurrenMainGraphId());
}

QString SceneList::previewSceneId() const
{
    return m_editScreen ? manager()->getPreviousGraphHorizontalId() : QString();
}

QList<CGraphManager*> SceneList::graphs() const
{
    QList<CGraphManager*> graphs;
    for (const QString& id : manager()->getSceneOrder())
        if (CGraphManager* graph = manager()->getGraph(id)) graphs << graph;
    return graphs;
}

void SceneList::setOnScreen(bool onScreen)
{
    m_onScreen = onScreen;
    updateThumbnails();
}

bool SceneList::drawsThumbnails() const
{
    return m_onScreen && m_strip.showsThumbnails();
}

void SceneList::updateThumbnails()
{
    for (CGraphManager* graph : graphs()) graph->setThumbnailEnabled(drawsThumbnails());
}
