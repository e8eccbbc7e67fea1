#include "Doldraven/UiController/Audio/AudioList.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/UiController/Audio/WidgetAudioItem.h"
#include "ui/Build.h"
#include "ui/Texts.h"
#include <QLabel>

AudioList::AudioList(QWidget* parent) : QScrollArea(parent)
{
    setObjectName("listSounds");
    setWidgetResizable(true);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Maximum);
    setFocusPolicy(Qt::NoFocus);
    setWidget(new QWidget);
    widget()->setAutoFillBackground(false);
    m_layout = Build::column(widget(), {}, 4);
    const auto addCaption = [this](const char* name, const char* textId) {
        auto* caption = Build::add<QLabel>(m_layout, name, "rowInfo");
        caption->setContentsMargins(12, 4, 0, 0);
        Texts::bind(caption, textId);
        return caption;
    };
    m_programCaption = addCaption("labelProgramSounds", "LAB_LIVE_SCREEN");
    m_sceneCaption = addCaption("labelSceneSounds", "LAB_SCENE_SOUNDS");
    clear();
}

// Rows that stay are kept, so that a slider is not taken from under the pointer.
void AudioList::refresh()
{
    QList<WidgetAudioItem*> oldRows = std::exchange(m_rows, {});
    const auto append = [this](QWidget* widget) {
        m_layout->removeWidget(widget);
        m_layout->addWidget(widget);
    };
    const auto appendRows = [&](const QString& graphId) {
        const QList<AudioEditor> sources = AudioEditor::sourcesOf(graphId);
        for (const AudioEditor& source : sources) {
            const auto old = std::ranges::find(oldRows, source, &WidgetAudioItem::source);
            m_rows.append(old == oldRows.end() ? new WidgetAudioItem(source) : *old);
            oldRows.removeOne(m_rows.last());
            m_rows.last()->refresh();
            append(m_rows.last());
            m_rows.last()->show();
        }
        return !sources.isEmpty();
    };
    const CSceneManager* const scenes = CSceneManager::singleton();
    const QString program = scenes->getCurrenMainGraphId(), edited = scenes->getCurrentAudioGraphId();
    // What the audience hears must be in reach, and be told apart, while another scene is edited.
    append(m_programCaption);
    m_programCaption->setVisible(program != edited);
    appendRows(GraphId::DefaultAudio);
    if (program != edited) appendRows(program);
    append(m_sceneCaption);
    Texts::bind(m_sceneCaption, program == edited ? "LAB_SCENE_SOUNDS" : "LAB_EDIT_SCREEN");
    m_sceneCaption->setVisible(appendRows(edited));
    qDeleteAll(oldRows);
    updateGeometry();
}

void AudioList::clear()
{
    qDeleteAll(std::exchange(m_rows, {}));
    m_programCaption->hide();
    m_sceneCaption->hide();
    updateGeometry();
}

QSize AudioList::sizeHint() const
{
    return {0, m_layout->sizeHint().height()};
}

QSize AudioList::minimumSizeHint() const
{
    constexpr int twoRows = 132;
    return {0, std::min(sizeHint().height(), twoRows)};
}
