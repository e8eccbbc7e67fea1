#include "Doldraven/mainwindow/Preview/PreviewArea.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Graph/SourceEvents.h"
#include "Doldraven/UiController/Preview/PreviewScreen.h"
#include "Doldraven/UiController/Preview/UnitForDirectorTitle.h"
#include "Doldraven/UiController/Preview/noDeviceMsgWidget.h"
#include "Doldraven/UiController/Voice/VoiceWaveformThreadWidget.h"
#include "Doldraven/mainwindow/Preview/PreviewLayout.h"
#include "ui/Build.h"
#include "ui/LoadingOverlayWidget.h"
#include "ui/Look.h"

namespace {

constexpr QMargins borderMargins(4, 4, 4, 4); // a line of 2 px, apart from the frame of a source
constexpr int directorTitleRoom = 40;         // the bar and the gap below it
constexpr QSize voiceAspect(16, 9);

} // namespace

PreviewArea::Screen::Screen(const char* name, const char* borderName, QWidget* area)
    : border(Build::style(new QWidget(area), borderName)), screen(new PreviewScreen(border))
{
    screen->setObjectName(name);
}

PreviewArea::PreviewArea(QWidget* parent)
    : QWidget(parent), m_edit("previewWidget", "previewWidgetContainer", this),
      m_program("screenWidget", "screenWidgetContainer", this),
      m_portrait("screenWidget_V", "screenWidgetContainer_V", this),
      m_directorTitle(new UnitForDirectorTitle(this)),
      m_voiceBorder(Build::style(new QWidget(this), "voiceWaveformContainer")),
      m_detecting(new noDeviceMsgWidget(this)), m_loadingOverlay(new LoadingOverlayWidget(this))
{
    Build::style(this, "snapshotWidget", "BgColorPreviewEmptySpace");
    m_detecting->setObjectName("noDeviceWidget");
    Build::column(this)->addWidget(m_detecting);

    connect(m_directorTitle, &UnitForDirectorTitle::transitionClicked, this, &PreviewArea::transitionClicked);

    const CSceneManager* scenes = CSceneManager::singleton();
    auto* voice =
        Build::add<VoiceWaveformThreadWidget>(Build::row(m_voiceBorder, borderMargins), "voiceWaveform");
    connect(SourceEvents::singleton(), &SourceEvents::audioLevels, voice,
            [scenes, voice](const QString& graphId, const QString& deviceId, const QList<double>& levels) {
                if (graphId == GraphId::DefaultAudio || graphId == scenes->getCurrenMainGraphId())
                    voice->setAudioLevels(deviceId, levels, false);
            });

    for (const bool portrait : {false, true})
        connect(portrait ? m_portrait.screen : m_program.screen, &PreviewScreen::pressed, this,
                [this, portrait] {
                    if (m_layout == WindowLayout::Dual) emit twinChosen(portrait);
                });
    for (const Screen& each : {m_edit, m_program, m_portrait}) {
        connect(each.screen, &PreviewScreen::panRefused, this, &PreviewArea::panRefused);
        connect(each.screen, &PreviewScreen::editRequested, this, &PreviewArea::sourceEditRequested);
        connect(each.screen, &PreviewScreen::removeRequested, this, &PreviewArea::sourceRemoveRequested);
        connect(each.screen, &PreviewScreen::menuRequested, this, &PreviewArea::sourceMenuRequested);
    }
    connect(scenes, &CSceneManager::sourceControlGraphChanged, this, &PreviewArea::updateMarks);
    connect(scenes, &CSceneManager::currentGraphChange, this, &PreviewArea::updateMarks);
    setWindowLayout(m_layout);
}

void PreviewArea::setWindowLayout(WindowLayout layout)
{
    m_layout = layout;
    placeScreens();
    updateMarks();
}

void PreviewArea::setCanvasSize(QSize canvas)
{
    m_canvas = canvas;
    if (!canvas.isEmpty()) m_detecting->hide();
    placeScreens();
}

void PreviewArea::setRecording(bool recording, bool paused)
{
    m_recording = recording;
    m_paused = paused;
    updateMarks();
}

void PreviewArea::setGridVisible(bool visible)
{
    m_gridVisible = visible;
    updateMarks();
}

void PreviewArea::setPanMode(bool pan)
{
    for (const Screen& each : {m_edit, m_program, m_portrait}) each.screen->onDragModeToggled(pan);
}

RecordToolBar* PreviewArea::showRecordBar()
{
    return editedScreen().screen->showRecordBar();
}

void PreviewArea::resizeEvent(QResizeEvent*)
{
    placeScreens();
}

void PreviewArea::placeScreens()
{
    QList<QWidget*> borders{m_program.border};
    QList<QSize> canvases{m_canvas};
    if (m_layout == WindowLayout::Director) {
        borders.prepend(m_edit.border);
        canvases << m_canvas;
    } else if (m_layout == WindowLayout::Dual) {
        borders << m_portrait.border;
        canvases << m_canvas.transposed();
    } else if (m_layout == WindowLayout::Voice) {
        borders = {m_voiceBorder};
        if (!m_canvas.isEmpty()) canvases = {voiceAspect};
    }

    const int top = m_layout == WindowLayout::Director ? directorTitleRoom : 0;
    const QList<QRect> places = arrangeScreens(size() - QSize(0, top), canvases);
    for (int i = 0; i < places.size(); ++i)
        borders[i]->setGeometry(places[i].translated(0, top) + borderMargins);
    for (const Screen& each : {m_edit, m_program, m_portrait})
        each.screen->setGeometry(each.border->rect() - borderMargins);
    for (QWidget* border : {m_edit.border, m_program.border, m_portrait.border, m_voiceBorder})
        border->setVisible(!places.isEmpty() && borders.contains(border));

    if (!places.isEmpty())
        m_directorTitle->setGeometry(0, places.first().top(), width(), m_directorTitle->height());
    m_directorTitle->setVisible(top > 0 && !places.isEmpty());
}

const PreviewArea::Screen& PreviewArea::editedScreen() const
{
    if (m_layout == WindowLayout::Director) return m_edit;
    const bool portrait =
        m_layout == WindowLayout::Dual && CSceneManager::singleton()->isSourceControlVertical();
    return portrait ? m_portrait : m_program;
}

void PreviewArea::updateMarks()
{
    const bool dual = m_layout == WindowLayout::Dual;
    const char* const output = m_paused ? "PreviewPaused" : m_recording ? "PreviewRecording" : "";
    // In director mode too, the scene on air may be edited. Then the audience sees each change at once.
    const CSceneManager* const scenes = CSceneManager::singleton();
    const bool editsProgram = scenes->getPreviousGraphHorizontalId() == scenes->getCurrenMainGraphId();
    m_directorTitle->setEditsProgram(editsProgram);
    for (const Screen& each : {m_edit, m_program, m_portrait}) {
        const bool isEdited = each.screen == editedScreen().screen;
        const bool isProgram = editsProgram || each.screen != m_edit.screen;
        each.screen->setRedRectAllowShow(isEdited);
        each.screen->setGridVisible(m_gridVisible && (isEdited || dual));
        const QStringList classes{isProgram ? output : "", isEdited && dual ? "PreviewEdited" : ""};
        Look::setClass(each.border, classes.join(' ').trimmed());
    }
    Look::setClass(m_voiceBorder, output);
}
