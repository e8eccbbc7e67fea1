#include "Doldraven/UiController/Effects/EffectPages.h"
#include "Doldraven/Interface/IPluginInterface.h"
#include "Doldraven/UiController/Effects/WidgetEffectFunctionItem.h"
#include "Doldraven/UiController/Models/DownloadedEffectPage.h"
#include "ui/Build.h"
#include "ui/Texts.h"
#include <QButtonGroup>
#include <QDialog>
#include <QLabel>
#include <QPushButton>

namespace {

QWidget* lastTabStopOf(const QWidget& page)
{
    const QWidget* const window = page.window();
    for (QWidget* stop = window->previousInFocusChain(); stop != window; stop = stop->previousInFocusChain())
        if (page.isAncestorOf(stop) && stop->focusPolicy() & Qt::TabFocus) return stop;
    return nullptr;
}

} // namespace

EffectPages::EffectPages(QDialog* dialog)
    : QStackedWidget(dialog), m_dialog(*dialog), m_buttonGroup(new QButtonGroup(this))
{
}

void EffectPages::addRow(QBoxLayout* list, WidgetEffectFunctionItem* row)
{
    list->addWidget(row);
    m_rows << row;
    m_buttonGroup->addButton(row);
    connect(row, &QRadioButton::toggled, this, [this, row](bool checked) {
        if (checked) showPage(row->plugin());
    });
}

void EffectPages::addFooter(QBoxLayout* column)
{
    Build::add<QLabel>(column, "footerLine", "line")->setFixedHeight(1);
    QHBoxLayout* footer = Build::row(Build::add<QWidget>(column, "footer"), {16, 16, 16, 16});
    footer->addStretch();
    m_close = Build::addButton(footer, "btnOk", "LAB_CLOSE");
    m_close->setMinimumWidth(110);
    connect(m_close, &QPushButton::clicked, &m_dialog, &QDialog::accept);
}

QWidget* EffectPages::pageOf(IPluginInterface& plugin)
{
    if (!plugin.isNeedDownload()) return plugin.getMainUiWidget();
    DownloadedEffectPage*& page = m_downloadedPages[&plugin];
    if (!page) page = new DownloadedEffectPage(plugin, this);
    return page;
}

void EffectPages::showPage(IPluginInterface& plugin)
{
    // A page that is hidden would pass its focus on to the first row.
    if (isAncestorOf(m_dialog.focusWidget())) m_dialog.setFocus();
    if (QWidget* previous = currentWidget()) removeWidget(previous);
    QWidget* const page = pageOf(plugin);
    if (!page) return;
    addWidget(page);
    if (QWidget* last = lastTabStopOf(*page)) setTabOrder(last, m_close);
}

void EffectPages::refresh(const std::function<bool(const IPluginInterface&)>& isAvailable)
{
    WidgetEffectFunctionItem *first = nullptr, *unsupported = nullptr;
    for (WidgetEffectFunctionItem* row : std::as_const(m_rows)) {
        const bool available = isAvailable(row->plugin());
        row->setVisible(available);
        if (DownloadedEffectPage* page = m_downloadedPages.value(&row->plugin())) page->refresh();
        if (row->plugin().isNeedDownload() && !row->plugin().isFunctionEnabled()) unsupported = row;
        // The page stays in sight, disabled, if there is no other.
        if (!available && !row->isChecked()) continue;
        row->plugin().slotUpdateUi();
        row->refresh();
        if (available && !first) first = row;
    }
    // Its page says why there is nothing else.
    if (!first) first = unsupported;
    setEnabled(first);
    const QAbstractButton* const chosen = m_buttonGroup->checkedButton();
    if (first && (!chosen || chosen->isHidden())) first->setChecked(true);
}

QString effectTitle(const QDialog& dialog, const char* textId, const QString& sourceName)
{
    const QString name =
        dialog.fontMetrics().elidedText(sourceName, Qt::ElideRight, dialog.maximumWidth() / 2);
    return uiText("LAB_EFFECTS_OF_SOURCE").arg(uiText(textId), name);
}
