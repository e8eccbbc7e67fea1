#include "Doldraven/UiController/Effects/Source/SourcePage.h"
#include "Doldraven/UiController/Sources/PanelWidgets.h"
#include "ui/Build.h"
#include "ui/Texts.h"
#include "ui/widgets/BYCombobox.h"
#include <QLabel>

namespace {

template <class T>
QStringList labelsOf(const QList<T>& values, auto toLabel)
{
    QStringList labels;
    for (const T& value : values) labels << std::invoke(toLabel, value);
    return labels;
}

} // namespace

SourcePage::SourcePage()
    : EffectPanel("LAB_CAMERA_FOR_RECOGNITION", nullptr), m_lockedNote(addNote("LAB_VIDEO_SOURCE_LOCKED")),
      m_unpluggedNote(addNote("LAB_VIDEO_SOURCE_UNPLUGGED")), m_devices(addList("cbbSource", "LAB_SOURCE")),
      m_resolutions(addList("cbbResolution", "LAB_RESOLUTION")),
      m_rates(addList("cbbFps", "LAB_REFRESH_RATE")), m_formats(addList("cbbFormat", "LAB_SUPPORT_FORMAT"))
{
    hideRestoreButton();
    connect(m_devices, &QComboBox::currentIndexChanged, this,
            [this](int index) { emit deviceChosen(m_content.devices.value(index).deviceId); });
    const auto reportMode = [this](const BYCombobox* list, auto&& change) {
        connect(list, &QComboBox::currentIndexChanged, this, [this, change](int index) {
            CaptureMode wanted = m_content.offer.chosen;
            change(wanted, index);
            emit modeChosen(wanted);
        });
    };
    reportMode(m_resolutions, [this](CaptureMode& mode, int index) {
        mode.resolution = m_content.offer.resolutions.value(index);
    });
    reportMode(m_rates,
               [this](CaptureMode& mode, int index) { mode.fps = m_content.offer.rates.value(index); });
    reportMode(m_formats,
               [this](CaptureMode& mode, int index) { mode.format = m_content.offer.formats.value(index); });
}

BYCombobox* SourcePage::addList(const char* objectName, const char* labelId)
{
    auto* row = new QWidget;
    QVBoxLayout* layout = Build::column(row, {}, 8);
    Texts::bind(Build::add<QLabel>(layout, {}, "effectLabel"), labelId);
    auto* list = Build::add<BYCombobox>(layout, objectName);
    list->setFixedHeight(32);
    // A long device name must not widen the page.
    list->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    Texts::onLanguageChange(list, [=] { list->setAccessibleName(uiText(labelId)); });
    addControl(row);
    return list;
}

void SourcePage::showContent(const Content& content)
{
    m_content = content;
    const auto& [formats, resolutions, rates, chosen, isFormatFixed] = content.offer;
    const auto current = std::ranges::find(content.devices, content.currentDevice, &DeviceChoice::deviceId);
    fill(m_devices, labelsOf(content.devices, &DeviceChoice::label), current - content.devices.begin());
    fill(m_resolutions, labelsOf(resolutions, SourceChoices::resolutionLabel),
         resolutions.indexOf(chosen.resolution));
    fill(m_rates, labelsOf(rates, SourceChoices::rateLabel), rates.indexOf(chosen.fps));
    fill(m_formats, labelsOf(formats, SourceChoices::formatLabel), formats.indexOf(chosen.format));
    if (isFormatFixed) m_formats->parentWidget()->setEnabled(false);
    m_formats->parentWidget()->setVisible(content.hasFormats);
    m_lockedNote->setVisible(content.isLocked);
    m_unpluggedNote->setVisible(content.isUnplugged);
}

void SourcePage::fill(BYCombobox* list, const QStringList& labels, qsizetype current)
{
    PanelWidgets::showChoices(list, labels, current);
    list->parentWidget()->setEnabled(!labels.isEmpty() && !m_content.isLocked);
}
