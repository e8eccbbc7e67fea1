#include "Doldraven/mainwindow/Modes/HdrSwitch.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Virtual/VirtualCameraEventHandler.h"
#include "Doldraven/Util/Settings/Constants.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "ui/AutoLogger.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include <QAction>
#include <QCheckBox>
#include <QLocale>

namespace {

QStringList interruptedOutputs()
{
    const CSceneManager* scenes = CSceneManager::singleton();
    DeviceRecordStatus card;
    VrrRecordStatus source;
    QMap<QString, int> remainTimes;
    scenes->checkOutputGraphDeviceStatus(card, remainTimes);
    scenes->checkOutputGraphVrrDeviceStatus(source, remainTimes);

    QStringList names;
    if (!scenes->isHdrPreview() && VirtualCameraEventHandler::isVirtualCameraRunning())
        names << uiText("LAB_VIRTUAL_CAMERA");
    if (card.bIsSdRecording) names << uiText("LAB_SD_RECORD");
    if (source.bIsRecording) names << uiText("LAB_VRR_RECORD");
    return names;
}

} // namespace

HdrSwitch::HdrSwitch(QCheckBox& box, QAction& entry, Reload reload)
    : m_box(box), m_entry(entry), m_reload(std::move(reload))
{
    connect(&box, &QCheckBox::clicked, this, &HdrSwitch::request);
    connect(&entry, &QAction::triggered, &box, &QCheckBox::click);
    connect(CSceneManager::singleton(), &CSceneManager::emitUpdateEncoderFinished, this,
            &HdrSwitch::showState);
    GlobalSettingController::getInstance()->setIsEnableHdrRecord(false);
    showState();
}

void HdrSwitch::setAvailable(bool available)
{
    m_available = available;
    showState();
}

void HdrSwitch::request(bool on)
{
    UI_LOG(Info) << "HDR Preview is checked =" << on;
    const QStringList running = interruptedOutputs();
    if (running.isEmpty()) return switchTo(on);

    showState();
    const QString list = QLocale(Texts::language()).createSeparatedList(running);
    auto* question =
        MessageDialog::ask(m_box.window(), uiText("LAB_HINT"),
                           uiText(on ? "LAB_STOP_RECORD_HDR" : "LAB_STOP_RECORD_SDR").replace("{0}", list));
    // A device's button may have started a recording while the question was open.
    connect(question, &QDialog::accepted, this, [this, on] {
        if (m_available) switchTo(on);
    });
}

void HdrSwitch::switchTo(bool on)
{
    CSceneManager::singleton()->setHdrPreview(on);
    GlobalSettingController::getInstance()->setIsEnableHdrRecord(on);
    showState();

    const QPointer progress = MessageDialog::create(m_box.window(), PRODUCT_DISPLAY_NAME);
    progress->setMode(MessageDialog::Waiting);
    progress->setText(uiText(on ? "LAB_SWITCH_TO_HDR_PREVIEW" : "LAB_SWITCH_TO_SDR_PREVIEW"));
    progress->setButtonInfo(false, {});
    progress->open();
    m_reload([progress] {
        if (progress) progress->accept();
    });
}

void HdrSwitch::showState()
{
    const bool on = CSceneManager::singleton()->isHdrPreview();
    m_box.setChecked(on);
    m_box.setEnabled(m_available && CSceneManager::singleton()->isHdrRecordSupported());
    Texts::bindToolTip(&m_box, on ? "LAB_CLOSE_HDR" : "LAB_OPEN_HDR");
    m_entry.setEnabled(m_box.isEnabled());
    Texts::bind(&m_entry, on ? "LAB_CLOSE_HDR" : "LAB_OPEN_HDR");
}
