#include "Doldraven/UiController/AudioEffects/DialogAudioEffectEdit.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/UiController/AudioEffects/AudioPluginCoordinator.h"
#include "Doldraven/UiController/Effects/WidgetEffectFunctionItem.h"
#include "ui/Build.h"
#include "ui/Texts.h"
#include <QButtonGroup>
#include <QLabel>
#include <QPushButton>
#include <QStackedWidget>

using Build::add;

namespace {

AudioPluginCoordinator& coordinator()
{
    return *AudioPluginCoordinator::singleton();
}

QWidget* lastTabStopOf(const QWidget& page)
{
    const QWidget* const window = page.window();
    for (QWidget* stop = window->previousInFocusChain(); stop != window; stop = stop->previousInFocusChain())
        if (page.isAncestorOf(stop) && stop->focusPolicy() & Qt::TabFocus) return stop;
    return nullptr;
}

} // namespace

DialogAudioEffectEdit::DialogAudioEffectEdit(const AudioEditor& source, QWidget* parent)
    : FramelessDialog(parent), m_source(source), m_buttonGroup(new QButtonGroup(this))
{
    setObjectName("DialogAudioEffectEdit");
    setFixedSize(646, 610);

    QHBoxLayout* columns = Build::row(body());
    auto* list = add<QWidget>(columns, "effectList", "Hex1F1F1F");
    list->setFixedWidth(220);
    createRows(Build::column(list, {4, 8, 4, 8}));

    // The list reaches down to the dialog's edge, so the button cannot use the base class's full-width row.
    QVBoxLayout* pageArea = Build::column(add<QWidget>(columns, "pageArea"));
    m_pages = add<QStackedWidget>(pageArea, "effectPages");
    pageArea->setStretchFactor(m_pages, 1);
    add<QLabel>(pageArea, "footerLine", "line")->setFixedHeight(1);
    QHBoxLayout* footer = Build::row(add<QWidget>(pageArea, "footer"), {16, 16, 16, 16});
    footer->addStretch();
    m_close = add<QPushButton>(footer, "btnOk", "normalBtn");
    m_close->setMinimumSize(110, 32);
    m_close->setAutoDefault(false);
    Texts::bind(m_close, "LAB_CLOSE");
    connect(m_close, &QPushButton::clicked, this, &QDialog::accept);

    const CSceneManager* const scenes = CSceneManager::singleton();
    connect(&coordinator(), &AudioPluginCoordinator::pluginsBorrowed, this,
            &DialogAudioEffectEdit::followSource);
    connect(scenes, &CSceneManager::updateAudioDeviceList, this, &DialogAudioEffectEdit::followSource);
    connect(scenes, &CSceneManager::currentGraphChange, this, &DialogAudioEffectEdit::followSource);
    deviceChanged();
    // A frame around the first row would look like a second mark.
    setFocus();
}

void DialogAudioEffectEdit::createRows(QVBoxLayout* column)
{
    for (IPluginInterface* plugin : coordinator().plugins()) m_rows << addRow(column, *plugin);
    column->addStretch();
    addRow(column, coordinator().profilePage())->hide();
}

WidgetEffectFunctionItem* DialogAudioEffectEdit::addRow(QVBoxLayout* column, IPluginInterface& plugin)
{
    auto* row = new WidgetEffectFunctionItem(plugin);
    column->addWidget(row);
    m_buttonGroup->addButton(row);
    connect(row, &QRadioButton::toggled, this, [this, &plugin](bool checked) {
        if (checked) showPage(plugin);
    });
    return row;
}

void DialogAudioEffectEdit::showPage(IPluginInterface& plugin)
{
    // A page that is hidden would pass its focus on to the first row.
    if (m_pages->isAncestorOf(focusWidget())) setFocus();
    if (QWidget* previous = m_pages->currentWidget()) m_pages->removeWidget(previous);
    QWidget* const page = plugin.getMainUiWidget();
    if (!page) return;
    m_pages->addWidget(page);
    if (QWidget* last = lastTabStopOf(*page)) setTabOrder(last, m_close);
}

void DialogAudioEffectEdit::retranslate()
{
    if (!m_source.record()) return;
    const QString name = fontMetrics().elidedText(m_source.name(), Qt::ElideRight, width() / 2);
    setTitle(uiText("LAB_AUDIO_EFFECTS_OF_SOURCE").arg(uiText("LAB_AUDIO_EFFECT_SETTINGS"), name));
}

void DialogAudioEffectEdit::deviceChanged()
{
    const bool bound = coordinator().handOver(m_source);
    m_pages->setEnabled(bound);
    if (!bound) return;

    // Nothing else announces the deletion of a scene that is no longer the edited one.
    connect(m_source.graph(), &QObject::destroyed, this, &DialogAudioEffectEdit::followSource,
            Qt::ConnectionType(Qt::QueuedConnection | Qt::UniqueConnection));
    retranslate();
    coordinator().profilePage().slotUpdateUi();
    for (WidgetEffectFunctionItem* row : std::as_const(m_rows)) {
        const bool available = row->plugin().isFunctionEnabled();
        row->setVisible(available);
        if (!available) continue;
        row->plugin().slotUpdateUi();
        if (!m_buttonGroup->checkedButton()) row->setChecked(true);
    }
}

void DialogAudioEffectEdit::followSource()
{
    // A closed dialog that waits for its deletion must not take the plug-ins from the next one.
    if (isHidden()) return;
    deviceChanged();
    const bool mayReturn = !m_source.record() && CSceneManager::singleton()->isLoadingScene();
    if (!AudioPluginCoordinator::isAudioEffectSupported(m_source) && !mayReturn) reject();
}
