#include "Control.h"
#include <cstdio>
#include <qvxsdk/Device/Controller/QvxQVXDeviceController.h>

using namespace QVXSDK;
using namespace QVXSDK::Device::Controller;

namespace {

void printVersions(QvxQVXDeviceController& controller)
{
    using Controller = QvxQVXDeviceController;
    constexpr struct {
        const char* name;
        QvxResult (Controller::*get)(QvxString&);
    } versions[] = {{"main", &Controller::getMainVersion},   {"sub", &Controller::getSubVersion},
                    {"third", &Controller::getThirdVersion}, {"fourth", &Controller::getFourthVersion},
                    {"AP", &Controller::getAPVersion},       {"driver", &Controller::getDriverVersion}};
    const char* before = "      versions: ";
    for (const auto& [name, get] : versions) {
        QvxString text;
        const QvxResult result = (controller.*get)(text);
        if (result == NOT_SUPPORTED) continue;
        std::printf("%s%s %s", before, name, result ? "unreadable" : text.getString());
        before = ", ";
    }
    if (*before == ',') std::printf("\n");
}

void printState(QvxQVXDeviceController& controller)
{
    QvxDeviceStateInfo state;
    if (const QvxResult result = controller.getDeviceState(state)) {
        if (result != NOT_SUPPORTED) std::printf("      state: unreadable (%d)\n", result);
        return;
    }
    if (state.signalPresent)
        std::printf("      state: input %dx%d%c%g", state.width, state.height, state.progressive ? 'p' : 'i',
                    state.frameRate / 100.0);
    else
        std::printf("      state: no input");
    if (state.dynamicRange == DYNAMIC_RANGE_HDR) std::printf(", HDR");
    if (state.multichannelAudio) std::printf(", multichannel audio");
    if (state.sdCardReady) std::printf(", SD card with %u free", state.sdCardFreeSpace);
    if (state.sdCardPresent && !state.sdCardReady) std::printf(", SD card in a wrong format");
    std::printf(state.recording ? ", recording\n" : "\n");
}

} // namespace

void printControl(const Device::QvxDevice& device)
{
    QvxQVXDeviceController controller(device);
    if (const QvxResult result = controller.open()) {
        if (result != NOT_SUPPORTED) std::printf("      control: cannot be opened (%d)\n", result);
        return;
    }
    printVersions(controller);
    printState(controller);
}
