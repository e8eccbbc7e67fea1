#include "Doldraven/UiController/Models/DownloadedEffectPage.h"
#include "Doldraven/UiController/Models/WidgetDownloadModelItem.h"
#include "ui/Build.h"

DownloadedEffectPage::DownloadedEffectPage(IPluginInterface& plugin, QWidget* parent)
    : QWidget(parent), m_plugin(plugin), m_card(new WidgetDownloadModelItem(plugin))
{
    QVBoxLayout* column = Build::column(this);
    column->addWidget(m_card);
    column->addStretch();
    connect(&PluginModels::of(plugin), &PluginModels::changed, this, [this] {
        const bool wasMissing = !m_page;
        refresh();
        // The stored values could not be applied when the source was opened.
        if (wasMissing && m_page) m_plugin.slotForceUpdateDeviceValue();
    });
    refresh();
}

void DownloadedEffectPage::refresh()
{
    m_card->updateState();
    const bool isUsable = PluginModels::of(m_plugin).isUsable();
    if (isUsable && !m_page) {
        m_page = m_plugin.getMainUiWidget();
        if (!m_page) return;
        static_cast<QBoxLayout*>(layout())->insertWidget(0, m_page, 1);
        m_plugin.slotUpdateUi();
    }
    if (m_page) m_page->setVisible(isUsable);
}
