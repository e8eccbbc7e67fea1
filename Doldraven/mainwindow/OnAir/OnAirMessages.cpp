#include "Doldraven/mainwindow/OnAir/OnAirMessages.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Editors/SceneEditor.h"
#include "Doldraven/UiController/OnAirState.h"
#include "Doldraven/UiController/Sources/PanelWidgets.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/Util/Tool.h"
#include "Doldraven/mainwindow/OnAir/OutputRules.h"
#include "Doldraven/mainwindow/OnAir/StoredOutputSettings.h"
#include "Doldraven/mainwindow/OnAir/StreamAddresses.h"
#include "platform/process/process.h"
#include "ui/AutoLogger.h"
#include "ui/Background.h"
#include "ui/Desktop.h"
#include "ui/Endpoints.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include "ui/Toasts.h"
#include <QDir>
#include <QFileDialog>
#include <QNetworkReply>

namespace {

constexpr char settingsLink[] = "callback://SETTING";
constexpr char fixCacheLink[] = "callback://FIX_CACHE";
// Subjects of boxes
constexpr char savingNotice[] = "saving", lowSpaceWarning[] = "low space", folderOffer[] = "folder",
               cardQuestion[] = "card", confirmation[] = "confirmation";
constexpr int lowSpaceWarningMs = 300'000;
constexpr int lowCardWarningMs = 120'000;
constexpr int noticeBottomMargin = 155;
constexpr std::chrono::milliseconds unnoticedWait(300);

QStringList confirmationRow(const StreamTargetInfo& target)
{
    QSize size(target.nWidth, target.nHeight);
    if (storedStreamSettings(isPortraitTarget(target)).portrait) size.transpose();
    return {cdnName(target.nType), target.strChannel,
            QStringLiteral("%1x%2(FPS:%3)").arg(size.width()).arg(size.height()).arg(target.nFps),
            QStringLiteral("%1kbps").arg(target.nBitrate)};
}

QStringList addressRow(const StreamTargetInfo& target, const std::optional<CloudResult>& failure)
{
    const char* status = "LAB_STREAM_OK";
    if (failure && failure->code == CloudResult::NotSetUp)
        status = "LAB_CLOUD_NOT_SET_UP";
    else if (failure && failure->code == CloudResult::LinkExpired)
        status = "LAB_CLOUD_LINK_EXPIRED";
    else if (failure)
        status = failure->error == QNetworkReply::TimeoutError ? "LAB_STREAM_FAIL5" : "LAB_STREAM_FAIL4";
    return {cdnName(target.nType), target.strChannel, uiText(status)};
}

// The new process waits for this one to end.
void restartWithFreshPluginCache()
{
    Tool::deleteRegistryBinFile();
    if (!vc::process::startDetached({QCoreApplication::applicationFilePath().toStdString(), "--restart"}))
        UI_LOG(Error) << "Failed to restart application.";
}

} // namespace

OnAirMessages::OnAirMessages(QWidget* window)
    : m_window(window), m_boxes(window), m_notice(new DialogMsgForSnapshot(window))
{
}

void OnAirMessages::dismissAll()
{
    closeCardQuestion(); // its "No" would start a recording
    m_boxes.closeAll();
    m_notice->hide();
}

void OnAirMessages::showSavedNotice(const QString& folder)
{
    if (!m_window->isVisible() || m_window->isMinimized()) return;
    m_notice->setPath(QDir::toNativeSeparators(folder));
    const QWidget* anchor = m_noticeAnchor ? m_noticeAnchor.data() : m_window;
    const int centerX = anchor->mapToGlobal(anchor->rect().center()).x();
    const int bottom = m_window->mapToGlobal(QPoint(0, m_window->height() - noticeBottomMargin)).y();
    m_notice->move(centerX - m_notice->width() / 2, bottom - m_notice->height());
    m_notice->showToast();
}

void OnAirMessages::showRecordError(const OutputResult& result)
{
    if (result.text == OutputResult::videoEncoderError)
        showFailure("LAB_ERROR_RECORD2");
    else if (result.text == OutputResult::audioEncoderError)
        showFailure("LAB_ERROR_RECORD3");
    else if (result.text == OutputResult::createEncoderError ||
             result.text == OutputResult::createRecordError)
        showWithLinks(uiText("LAB_ERROR_RECORD1").arg(result.code), {fixCacheLink});
    else if (result.code == OutputResult::SoftwareLimit)
        showFailure("LAB_ERROR_RECORD6");
    else
        showWithLinks(uiText("LAB_ERROR_RECORD4").arg(result.code));
}

void OnAirMessages::showRecordPathErrorMsg()
{
    showWithLinks(uiText("LAB_ERROR_RECORD5"), {settingsLink}, createFolderOffer(PRODUCT_DISPLAY_NAME));
}

// The last placeholder of each text is the support page. It stays plain text when there is no such page.
void OnAirMessages::showWithLinks(const QString& text, QStringList links, MessageDialog* box)
{
    if (const QString support = Endpoints::value("Support/Page"); !support.isEmpty()) links.append(support);
    const QString html = Tool::convertBracesToLinks(text.toHtmlEscaped().replace('\n', "<br>"), links);

    if (!box) box = m_boxes.create(PRODUCT_DISPLAY_NAME);
    box->setTextLinkClickable();
    box->setText(QString(html).remove('{').remove('}'));
    connect(box, &MessageDialog::onSignalLinkClicked, this, [this, box](const QString& link) {
        if (link.startsWith("callback://")) box->reject();
        onLinkClicked(link);
    });
    box->showWithoutInterrupting(); // a recording can fail while a stream needs the scenes
}

void OnAirMessages::onLinkClicked(const QString& link)
{
    if (link == settingsLink && OnAirState::instance().isOnAir())
        changePathDialog([] {}); // on air, the settings keep the folder as it is
    else if (link == settingsLink)
        emit openSettingPage();
    else if (link != fixCacheLink)
        Desktop::openAddress(link);
    else if (m_window->close())
        restartWithFreshPluginCache();
}

void OnAirMessages::showFailure(const char* textId)
{
    showWithLinks(uiText(textId));
}

void OnAirMessages::showSourceRecordEnded(const QString& graphId, const QString& deviceId)
{
    const SceneEditor scene(graphId);
    const auto source = scene.find(deviceId);
    MessageDialog* const box = m_boxes.create(PRODUCT_DISPLAY_NAME);
    box->setText(uiText("LAB_SOURCE_RECORD_ENDED").arg(source ? scene.nameOf(*source) : QString()),
                 uiText("LAB_SOURCE_RECORD_ENDED_Q"));
    box->showWithoutInterrupting();
}

void OnAirMessages::showDiskTooSlow()
{
    m_boxes.warn("LAB_RECORD_DISK_SLOW");
}

void OnAirMessages::showRecordGap()
{
    m_boxes.close("LAB_RECORD_DISK_SLOW");
    showFailure("LAB_RECORD_GAP");
}

void OnAirMessages::showStillSaving()
{
    MessageDialog* box = m_boxes.create(PRODUCT_DISPLAY_NAME, savingNotice);
    if (!box) return;
    box->setMode(MessageDialog::Waiting);
    box->setText(uiText("LAB_RECORD_STILL_SAVING"));
    box->setButtonInfo(false, {});
    box->showWithoutInterrupting();
}

void OnAirMessages::closeStillSaving()
{
    m_boxes.close(savingNotice);
}

void OnAirMessages::showLowSpaceWarning(bool cardToo)
{
    m_boxes.close(lowSpaceWarning);
    MessageDialog* box = m_boxes.create(uiText("LAB_STORAGE_SPACE_RUNNING_OUT"), lowSpaceWarning);
    box->setText(uiText(cardToo ? "LAB_SD_PC_STORAGE_SPACE_LESS_MIN" : "LAB_PC_STORAGE_SPACE_LESS_MIN"),
                 uiText("LAB_MSG_CLEANING_UNNEED_FILE"));
    box->setButtonInfo(true, uiText("LAB_MSG_OPEN_FILE"), true, uiText("LAB_OK"));
    connect(box, &QDialog::accepted, this, &Tool::openFolder);
    box->showWithoutInterrupting();
    box->startCloseTimer(lowSpaceWarningMs);
}

void OnAirMessages::showDiskFull(bool cardToo, Callback folderChanged)
{
    offerFolderChange(uiText("LAB_STORAGE_SPACE_IS_FULL"),
                      uiText(cardToo ? "LAB_STORAGE_OF_SD_PC_IS_FULL" : "LAB_STORAGE_OF_PC_IS_FULL"),
                      uiText("LAB_MSG_CHANGE_PATH_2"), std::move(folderChanged));
}

void OnAirMessages::showFolderMissing(Callback folderChanged)
{
    offerFolderChange(uiText("LAB_MESSAGE_DISKDISAPPEAR_TITLE"), uiText("LAB_CANT_RECORD_AND_SNAPSHOT"), {},
                      std::move(folderChanged));
}

void OnAirMessages::offerFolderChange(const QString& title, const QString& text, const QString& advice,
                                      Callback folderChanged)
{
    m_boxes.close(lowSpaceWarning);
    MessageDialog* box = createFolderOffer(title);
    box->setText(text, advice);
    box->setButtonInfo(true, uiText("LAB_CHANGE_PATH"), true, uiText("LAB_CLOSE"));
    connect(box, &QDialog::accepted, this, [this, folderChanged] { changePathDialog(folderChanged); });
    box->showWithoutInterrupting(); // a disk can fill up while a stream needs the scenes
}

MessageDialog* OnAirMessages::createFolderOffer(const QString& title)
{
    closeFolderOffer();
    MessageDialog* box = m_boxes.create(title, folderOffer);
    connect(box, &QDialog::finished, this, &OnAirMessages::folderOfferChanged);
    emit folderOfferChanged();
    return box;
}

bool OnAirMessages::offersFolder() const
{
    return m_boxes.find(folderOffer);
}

void OnAirMessages::closeFolderOffer()
{
    m_boxes.close(folderOffer);
}

void OnAirMessages::changePathDialog(Callback folderChanged)
{
    QFileDialog* chooser = PanelWidgets::saveFolderChooser(m_window, videosFolder());
    m_boxes.add(chooser);
    connect(chooser, &QFileDialog::fileSelected, this, [folderChanged](const QString& folder) {
        // Nobody waits for a slow drive here: what follows does, in sight of the user, who can stop it.
        if (Background::soon([folder] { return QFileInfo(folder).isDir(); }).value_or(true))
            GlobalSettingController::getInstance()->setSnapshotPath(folder);
        folderChanged();
    });
    chooser->open();
}

MessageDialog* OnAirMessages::askCardRecording(std::function<void(bool, bool)> answered)
{
    MessageDialog* box = m_boxes.create(uiText("LAB_RECORD"), cardQuestion);
    if (!box) return nullptr;
    box->setMode(MessageDialog::SdCardQuestion);
    box->setButtonInfo(true, uiText("LAB_YES"), true, uiText("LAB_NO"));
    connect(box, &QDialog::finished, this, [box, answered](int result) {
        answered(result == QDialog::Accepted, !box->isCheckBoxChecked());
    });
    box->open();
    return box;
}

void OnAirMessages::confirmWithoutCard(CardState problem, Callback confirmed)
{
    MessageDialog* box = m_boxes.create(uiText("LAB_HINT"), cardQuestion);
    if (!box) return;
    const bool missing = problem == CardState::Missing;
    if (missing)
        box->setText(uiText("LAB_MSG_NO_INSERT_SD_CARD"),
                     uiText("LAB_MSG_NO_INSERT_SD_CARD_WILL_RECORD_TO_PC"));
    else
        box->setText(uiText("LAB_SD_RECORD_NO_UNSUPPORT"));
    box->setButtonInfo(true, uiText(missing ? "LAB_OK" : "LAB_START_RECORDING"), true,
                       uiText("LAB_BTN_CANCEL"));
    connect(box, &QDialog::accepted, this, std::move(confirmed));
    box->open();
}

void OnAirMessages::closeCardQuestion()
{
    MessageDialog* box = m_boxes.find(cardQuestion);
    if (!box) return;
    box->disconnect(this);
    box->reject();
}

void OnAirMessages::showCardProblem(CardState problem)
{
    static const QMap<CardState, const char*> texts{
        {CardState::Low, "LAB_SD_STORAGE_SPACE_LESS_MIN"},
        {CardState::Slow, "LAB_SD_CARD_FAIL"},
        {CardState::Full, "LAB_STORAGE_OF_SD_IS_FULL"},
        {CardState::WrongFormat, "LAB_SD_FORMAT_NOT_MATCH_CONTANT"},
        {CardState::Missing, "LAB_MSG_REMOVE_SD_CARD_TO_STOP_RECORD"}};
    const bool low = problem == CardState::Low;
    if (low) m_boxes.close(lowSpaceWarning);
    MessageDialog* box = m_boxes.create(PRODUCT_DISPLAY_NAME, low ? lowSpaceWarning : QString());
    box->setText(uiText(texts[problem]),
                 low || problem == CardState::Full ? uiText("LAB_MSG_CHANGE_SD") : QString());
    if (low || problem == CardState::Missing) box->setButtonInfo(false, {}, true, uiText("LAB_OK"));
    box->showWithoutInterrupting();
    if (low) box->startCloseTimer(lowCardWarningMs);
}

void OnAirMessages::showAv1Refusal(bool record)
{
    MessageDialog* box = m_boxes.create(uiText("LAB_AV1_DEVICE_ERROR1"));
    QStringList products;
    for (const DeviceInfoPtr& product :
         DeviceManager::singleton()->getProductNamesBySetting("SupportAv1Encoder", true))
        products.append(product->strProductName);
    products.sort();
    box->setText(uiText("LAB_AV1_DEVICE_ERROR2"), uiText("LAB_AV1_DEVICE_ERROR3"),
                 uiText("LAB_AV1_DEVICE_ERROR4") + '\n' + products.join(", "));
    box->setButtonInfo(true, uiText("LAB_AV1_CHANGE_ENCODER"), true,
                       uiText(record ? "LAB_AV1_STOP_RECORD" : "LAB_AV1_STOP_STREAM"));
    connect(box, &QDialog::accepted, this,
            record ? &OnAirMessages::openRecordPage : &OnAirMessages::openMultiCdnPage);
    box->open();
}

void OnAirMessages::confirmStreamStart(const QList<StreamTargetInfo>& targets, Callback confirmed)
{
    MessageDialog* box = m_boxes.create(uiText("LAB_START_LIVE"), confirmation);
    if (!box) return;
    box->setMode(MessageDialog::Table);
    box->setText(uiText("LAB_STREAM_SET"));
    box->setButtonInfo(true, uiText("LAB_OK"), true, uiText("LAB_BTN_CANCEL"));
    box->setTableInfo(int(targets.size()), 4, false);
    for (int row = 0; row < targets.size(); ++row)
        box->setTableRowInfo(row, confirmationRow(targets[row]), false);
    connect(box, &QDialog::accepted, this, std::move(confirmed));
    box->open();
}

void OnAirMessages::confirmHdrStream(const QList<StreamTargetInfo>& targets, Callback confirmed)
{
    QStringList platforms;
    for (const int type : {CDN_TWITCH, CDN_FACEBOOK, CDN_SOOP, CDN_KICK})
        if (std::ranges::count(targets, type, &StreamTargetInfo::nType)) platforms << cdnName(type);
    if (platforms.isEmpty()) return confirmed();
    MessageDialog* box = m_boxes.create(uiText("LAB_HDR_STREAM_ERROR1"), confirmation);
    if (!box) return;
    box->setText(uiText("LAB_HDR_STREAM_ERROR2"),
                 uiText("LAB_HDR_STREAM_ERROR3") + '\n' + platforms.join('\n'),
                 uiText("LAB_HDR_STREAM_ERROR5") + '\n' + uiText("LAB_HDR_STREAM_ERROR6"));
    box->setButtonInfo(true, uiText("LAB_HDR_STREAM_CONTINUE"), true, uiText("LAB_HDR_STREAM_CANCEL"));
    connect(box, &QDialog::accepted, this, std::move(confirmed));
    box->open();
}

void OnAirMessages::showStreamError(const OutputResult& result)
{
    MessageDialog* box = m_boxes.create(PRODUCT_DISPLAY_NAME);
    const bool hdr = result.code == OutputResult::NoHdrEncoder;
    const QString target = result.target.isEmpty() ? QString() : '\n' + result.target;
    box->setText(
        uiText("LAB_STREAM_FAIL1") + target, uiText(hdr ? "LAB_STREAM_NO_HDR" : "LAB_STREAM_FAIL1_Q"),
        result.code == OutputResult::SoftwareLimit ? uiText("LAB_STREAM_SOFTWARE_LIMIT") : QString());
    box->open();
}

void OnAirMessages::showStreamPreparation(StreamAddresses* addresses, Callback cancelled)
{
    MessageDialog* box = m_boxes.create(PRODUCT_DISPLAY_NAME);
    box->setMode(MessageDialog::WaitingWithCancel);
    box->setText(uiText("LAB_STREAM_LOAD"));
    box->setButtonInfo(false, {}, true, uiText("LAB_BTN_CANCEL"));
    connect(addresses, &StreamAddresses::fetched, box, &QDialog::accept);
    connect(addresses, &QObject::destroyed, box, &QDialog::accept);
    connect(box, &QDialog::rejected, this, std::move(cancelled));
    QTimer::singleShot(unnoticedWait, box, &QDialog::open);
}

void OnAirMessages::askIncompleteStart(StreamAddresses* addresses, std::function<void(int)> answered)
{
    MessageDialog* box = m_boxes.create(PRODUCT_DISPLAY_NAME);
    box->setMode(MessageDialog::Table);
    box->setText(uiText("LAB_STREAM_INCOMPLETE"));
    box->setButtonInfo(true, uiText("LAB_START_LIVE"), true, uiText("LAB_BTN_CANCEL"), true,
                       uiText("LAB_TRY_AGAIN"));
    const QList<StreamTargetInfo>& targets = addresses->targets();
    box->setTableInfo(int(targets.size()), 3, false);
    for (int row = 0; row < targets.size(); ++row)
        box->setTableRowInfo(row, addressRow(targets[row], addresses->failureOf(targets[row])), false);
    connect(addresses, &QObject::destroyed, box, &QDialog::reject);
    connect(box, &QDialog::finished, addresses, std::move(answered));
    box->open();
}

void OnAirMessages::showNoStreamAddress(const CloudResult& failure)
{
    MessageDialog* box = m_boxes.create(PRODUCT_DISPLAY_NAME);
    if (failure.code == CloudResult::NotSetUp)
        box->setText(uiText("LAB_CLOUD_NOT_SET_UP"), uiText("LAB_STREAM_USE_RTMP"));
    else
        box->setText(uiText("LAB_STREAM_FAIL2"),
                     uiText(failure.code == CloudResult::LinkExpired ? "LAB_CLOUD_LINK_EXPIRED"
                                                                     : "LAB_STREAM_FAIL2_Q"));
    box->setButtonInfo(false, {}, true, uiText("LAB_OK"));
    box->open();
}
