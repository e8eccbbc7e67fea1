#include "Doldraven/UiController/Notices/WidgetCapDeviceInfo.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Device/DeviceController.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/UiController/Sources/PanelWidgets.h"
#include "ui/Build.h"
#include "ui/Texts.h"
#include "ui/widgets/ElidedLabel.h"

namespace {

// "1920 × 1080p 59.94"
QString modeText(QSize size, double rate, bool progressive = true)
{
    return QString("%1%2 %3")
        .arg(PanelWidgets::sizeText(size))
        .arg(progressive ? 'p' : 'i')
        .arg(qRound(rate * 100) / 100.0);
}

QString inputText(const QString& deviceId)
{
    const auto device = DeviceManager::singleton()->getDeviceController(deviceId);
    DeviceController::StateInfo state;
    if (!device || !device->getDeviceSourceStateInfo(state)) return "–";
    if (!state.signalPresent) return uiText("LAB_PERFORMANCE_NO_SIGNAL");
    const bool hdr = state.dynamicRange == QVXSDK::Device::Controller::DYNAMIC_RANGE_HDR;
    return modeText(QSize(state.width, state.height), state.frameRate / 100.0, state.progressive) +
           (hdr ? " HDR" : "");
}

// "5.1, 48 kHz"
QString audioText(int channels, int sampleRate)
{
    const QString layout = channels == 1   ? uiText("LAB_PERFORMANCE_MONO")
                           : channels == 2 ? uiText("LAB_PERFORMANCE_STEREO")
                                           : QString("%1.1").arg(channels - 1);
    return QString("%1, %2 kHz").arg(layout).arg(sampleRate / 1000.0);
}

} // namespace

WidgetCapDeviceInfo::WidgetCapDeviceInfo(QWidget* parent) : QWidget(parent)
{
    auto* column = Build::column(Build::add<QWidget>(Build::column(this), "deviceCard"), {12, 8, 12, 8}, 2);
    m_name = new ElidedLabel("labelDeviceName", {});
    column->addWidget(m_name);
    m_problem = Build::add<QLabel>(column, "labelProblem");
    m_problem->setWordWrap(true);
    Texts::bind(m_problem, "LAB_PERFORMANCE_NO_ACCESS");
    const auto addLine = [column](const char* name, const char* captionId) {
        auto* row = Build::row(Build::add<QWidget>(column, {}));
        Texts::bind(Build::add<QLabel>(row, "labelCaption"), captionId);
        row->addStretch();
        return Build::add<QLabel>(row, name);
    };
    m_input = addLine("labelInput", "LAB_PERFORMANCE_INPUT");
    m_capture = addLine("labelCapture", "LAB_PERFORMANCE_CAPTURE");
    m_delivered = addLine("labelDelivered", "LAB_PERFORMANCE_DELIVERED");
    m_audio = addLine("labelAudio", "LAB_PERFORMANCE_AUDIO");
}

void WidgetCapDeviceInfo::showSource(const GraphVideoSourceInfo& source)
{
    m_name->setFullText(source.strDeviceName);
    const auto device = DeviceManager::singleton()->getDeviceController(source.strDeviceId);
    m_problem->setVisible(device && device->isAccessDenied());
    m_input->setText(inputText(source.strDeviceId));
    const bool open = source.state() == SourceState::Open && source.frameRate.height() > 0;
    const double rate = PanelWidgets::framesPerSecond(source.frameRate);
    m_capture->setText(open ? modeText(QSize(source.nWidth, source.nHeight), rate) : "–");
    const QString measured = CSceneManager::singleton()->getSourceFpsInfo(source.strDeviceId).fps;
    m_delivered->setText(open ? measured + " fps" : "–");
}

void WidgetCapDeviceInfo::showAudio(int channels, int sampleRate)
{
    m_audio->setText(channels > 0 ? audioText(channels, sampleRate) : "–");
}
