#include "plugins/AudioPluginNoiseRemoval2/NoisePanel.h"
#include "plugins/AudioPluginNoiseRemoval2/NoiseValues.h"
#include "plugins/AudioPluginNoiseRemoval2/RtxDetector.h"
#include "plugins/frame/EffectPanel.h"
#include "plugins/frame/SdkButtons.h"
#include "ui/Build.h"
#include "ui/Texts.h"
#include <QRadioButton>

using Build::add;

namespace {

void addEngineChoice(EffectPanel& panel, const RtxDetector& detector)
{
    auto* choice = new QWidget;
    QVBoxLayout* layout = Build::column(choice, {}, 4);
    const auto addEngine = [&](Noise::Engine engine, const char* objectName, const char* textId) {
        auto* button = add<QRadioButton>(layout, objectName, "noiseEngine");
        button->setFocusPolicy(Qt::TabFocus);
        Texts::bind(button, textId);
        QObject::connect(button, &QRadioButton::toggled, &panel, [&panel, engine](bool checked) {
            if (checked) emit panel.valueEdited(Noise::Type, int(engine));
        });
        return button;
    };
    QRadioButton* ai = addEngine(Noise::Ai, "radioButtonAi", "LAB_QV_AI");
    QRadioButton* nvidia = addEngine(Noise::Nvidia, "radioButtonNvidia", "LAB_NVIDIA_DENOISER");

    panel.addControl(choice, [=, &detector](const EffectValues& values) {
        choice->setVisible(detector.support() != RtxSupport::NoCard);
        choice->setEnabled(values.isOn());
        nvidia->setEnabled(detector.support() == RtxSupport::Usable);
        (Noise::engineInUse(values, detector.support()) == Noise::Ai ? ai : nvidia)->setChecked(true);
    });
}

QWidget* createSdkPage(RtxDetector& detector)
{
    auto* page = new QWidget;
    QVBoxLayout* layout = Build::column(page, {}, 8);
    Build::addText(layout, "effectDescription", "LAB_SOPPORTS_AI_NOISE", "labelNvidiaSdkDetail1");
    Build::addText(layout, "errorLabel", "LAB_SDK", "labelNvidiaSdkDetail2");

    auto* buttons = new SdkButtons("Nvidia/AudioEffectsSdk");
    layout->addWidget(buttons);
    const auto showProgress = [buttons, &detector] { buttons->setDetecting(detector.isRunning()); };
    showProgress();
    QObject::connect(&detector, &RtxDetector::runningChanged, page, showProgress);
    QObject::connect(buttons, &SdkButtons::redetectClicked, &detector, &RtxDetector::start);
    return page;
}

} // namespace

void fillNoisePanel(EffectPanel& panel, RtxDetector& detector)
{
    const EffectValues rows(Noise::table);
    panel.addSwitch(rows.row(Noise::Echo), "LAB_ECHO_CANCELLATION");
    panel.addNote("LAB_ECHO_CANCELLATION_I");
    panel.addLine();
    panel.addSwitch(rows.row(Noise::Enable), "LAB_NOISE_SUPPRESSION");
    panel.addNote("LAB_NOISE_SUPPRESSION_I");
    addEngineChoice(panel, detector);

    QWidget* strength = panel.addSlider(rows.row(Noise::Level));
    QWidget* sdkPage = createSdkPage(detector);
    panel.addControl(sdkPage, [=, &detector](const EffectValues& values) {
        strength->setVisible(values.isOn() &&
                             Noise::engineInUse(values, detector.support()) == Noise::Nvidia);
        sdkPage->setVisible(detector.support() == RtxSupport::NoSdk);
    });
}
