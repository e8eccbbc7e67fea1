#include "plugins/SuperResolutionVideo/SuperResolutionPanel.h"
#include "plugins/frame/EffectPanel.h"
#include "plugins/frame/SdkButtons.h"
#include "ui/Build.h"
#include <QCheckBox>
#include <QLabel>

using Build::add;
using Build::addText;

namespace SuperResolution {
namespace {

struct Line {
    const char* text; // a text id or a product's name
    const char* cssClass = "effectDescription";
};

const QList<Line> noDevice{{"LAB_RTX_VSR_DEVICE_ERROR1", "effectLabel"},
                           {"LAB_RTX_VSR_DEVICE_ERROR2", "effectLabel"},
                           {"Capturo VASTO S - TK364Pro"},
                           {"Capturo VASTO 2.1 - TK364G2"},
                           {"Capturo 4K 2.1 - TK456"},
                           {"Capturo 4K - TK439"},
                           {"Capturo FALX 3 - TK341G2"}};
const QList<Line> noCard{{"LAB_RTX_VSR_VGA_ERROR1", "effectLabel"},
                         {"LAB_RTX_VSR_VGA_ERROR2", "effectLabel"},
                         {"LAB_RTX_VSR_VGA_ERROR3", "effectLabel"},
                         {"LAB_RTX_VSR_VGA_ERROR_NV30"},
                         {"LAB_RTX_VSR_VGA_ERROR_NV40"},
                         {"LAB_RTX_VSR_VGA_ERROR_NV50"}};
const QList<Line> noSdk{{"LAB_RTX_VSR_ERROR", "effectLabel"},
                        {"LAB_RTX_VSR_ERROR_DESCRIPTION1"},
                        {"LAB_RTX_VSR_ERROR_DESCRIPTION2"},
                        {"LAB_RTX_VSR_ERROR_DESCRIPTION3"}};

QWidget* createReason(const QList<Line>& lines)
{
    auto* page = new QWidget;
    QVBoxLayout* layout = Build::column(page, {}, 8);
    for (const Line& line : lines) addText(layout, line.cssClass, line.text);
    return page;
}

void addSdkButtons(QWidget* page, RtxCapabilityChecker& checker)
{
    auto* buttons = new SdkButtons("Nvidia/VideoEffectsSdk");
    page->layout()->addWidget(buttons);
    QObject::connect(buttons, &SdkButtons::redetectClicked, &checker,
                     &RtxCapabilityChecker::videoCheckDetailedAsync);
    QObject::connect(&checker, &RtxCapabilityChecker::videoCheckingChanged, buttons,
                     &SdkButtons::setDetecting);
}

void addStatus(EffectPanel& panel, const std::function<State()>& state)
{
    auto* const status = new QWidget;
    QVBoxLayout* const layout = Build::column(status, {}, 4);
    QHBoxLayout* const row = Build::row(add<QWidget>(layout, {}), {}, 8);
    addText(row, "effectLabel", "LAB_RTX_VSR_STATUS");
    QLabel* const inUse = addText(row, "effectDescription", "LAB_RTX_STATE_USING");
    QLabel* const notInUse = addText(row, "effectDescription", "LAB_RTX_STATE_NOT_USING");
    row->addStretch();
    QLabel* const error = addText(layout, "errorLabel", "LAB_RTX_STATE_ERROR");
    panel.addControl(status, [=](const EffectValues& values) {
        const auto [support, isUpscaled] = state();
        status->setVisible(support == Support::Usable);
        inUse->setVisible(values.isOn() && isUpscaled);
        notInUse->setHidden(values.isOn() && isUpscaled);
        error->setVisible(values.isOn() && !isUpscaled);
    });
}

} // namespace

void fillPanel(EffectPanel& panel, RtxCapabilityChecker* checker, const std::function<State()>& state)
{
    panel.addSwitch(table[0]);
    auto* const onOff = panel.findChild<QCheckBox*>(OnOff + QStringLiteral("Switch"));
    addStatus(panel, state);
    QWidget* const level = panel.addSlider(table[1]);
    QWidget* const note =
        panel.addNote(checker ? "LAB_RTX_QUALITY_LEVEL_GPU_HIGHER" : "LAB_SUPER_RESOLUTION_QUALITY_I");

    QWidget* const noDevicePage = createReason(noDevice);
    QWidget* const noCardPage = createReason(noCard);
    QWidget* const noSdkPage = createReason(noSdk);
    if (checker) addSdkButtons(noSdkPage, *checker);
    panel.addControl(noDevicePage);
    panel.addControl(noCardPage);
    panel.addControl(noSdkPage, [=](const EffectValues&) {
        const Support support = state().support;
        onOff->setEnabled(support == Support::Usable);
        for (QWidget* control : {level, note}) control->setVisible(support == Support::Usable);
        noDevicePage->setVisible(support == Support::NoDevice);
        noCardPage->setVisible(support == Support::NoCard);
        noSdkPage->setVisible(support == Support::NoSdk);
    });
}

} // namespace SuperResolution
