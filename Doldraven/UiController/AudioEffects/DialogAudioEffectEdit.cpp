#include "Doldraven/UiController/AudioEffects/DialogAudioEffectEdit.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/UiController/Audio/SoundTexts.h"
#include "Doldraven/UiController/AudioEffects/AudioPluginCoordinator.h"
#include "Doldraven/UiController/Effects/EffectPages.h"
#include "Doldraven/UiController/Effects/WidgetEffectFunctionItem.h"
#include "ui/Build.h"

using Build::add;

namespace {

AudioPluginCoordinator& coordinator()
{
    return *AudioPluginCoordinator::singleton();
}

} // namespace

DialogAudioEffectEdit::DialogAudioEffectEdit(const AudioEditor& source, QWidget* parent)
    : FramelessDialog(parent), m_source(source), m_pages(new EffectPages(this))
{
    setObjectName("DialogAudioEffectEdit");
    setFixedSize(646, 610);

    QHBoxLayout* columns = Build::row(body());
    auto* list = add<QWidget>(columns, "effectList", "Hex1F1F1F");
    list->setFixedWidth(220);
    createRows(Build::column(list, {4, 8, 4, 8}));

    // The list reaches down to the dialog's edge, so the button cannot use the base class's full-width row.
    QVBoxLayout* pageArea = Build::column(add<QWidget>(columns, "pageArea"));
    pageArea->addWidget(m_pages, 1);
    m_pages->addFooter(pageArea);

    const CSceneManager* const scenes = CSceneManager::singleton();
    connect(&coordinator(), &AudioPluginCoordinator::pagesOutdated, this, &DialogAudioEffectEdit::showSource);
    connect(scenes, &CSceneManager::updateAudioDeviceList, this, &DialogAudioEffectEdit::followSource);
    connect(scenes, &CSceneManager::currentGraphChange, this, &DialogAudioEffectEdit::followSource);
    coordinator().showPages(this, m_source);
    refreshPages();
    // A frame around the first row would look like a second mark.
    setFocus();
}

void DialogAudioEffectEdit::createRows(QVBoxLayout* column)
{
    for (IPluginInterface* plugin : coordinator().effects())
        m_pages->addRow(column, new WidgetEffectFunctionItem(*plugin));
    column->addStretch();
    m_pages->addRow(column, new WidgetEffectFunctionItem(coordinator().profilePage()));
}

void DialogAudioEffectEdit::retranslate()
{
    if (!m_source.record()) return;
    setTitle(effectTitle(*this, "LAB_AUDIO_EFFECT_SETTINGS", SoundTexts::nameOf(m_source)));
}

void DialogAudioEffectEdit::refreshPages()
{
    if (!AudioPluginCoordinator::isAudioEffectSupported(m_source)) return m_pages->setEnabled(false);

    // Nothing else announces the deletion of a scene that is no longer the edited one.
    connect(m_source.graph(), &QObject::destroyed, this, &DialogAudioEffectEdit::followSource,
            Qt::ConnectionType(Qt::QueuedConnection | Qt::UniqueConnection));
    retranslate();
    coordinator().profilePage().slotUpdateUi();
    m_pages->refresh([](const IPluginInterface& plugin) {
        return &plugin != &coordinator().profilePage() && plugin.isFunctionEnabled();
    });
}

void DialogAudioEffectEdit::showSource()
{
    if (isHidden()) return;
    refreshPages();
    const bool mayReturn = !m_source.record() && CSceneManager::singleton()->isLoadingScene();
    if (!AudioPluginCoordinator::isAudioEffectSupported(m_source) && !mayReturn) reject();
}

// The source may have been opened again, with another id.
void DialogAudioEffectEdit::followSource()
{
    // A closed dialog that waits for its deletion must not take the plug-ins from the next one.
    if (!isHidden()) coordinator().showPages(this, m_source);
    showSource();
}
