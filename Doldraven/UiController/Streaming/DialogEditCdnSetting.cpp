#include "Doldraven/UiController/Streaming/DialogEditCdnSetting.h"

#include "Doldraven/Manager/Output/StreamTargetInfo.h"
#include "Doldraven/UiController/Streaming/AccountLinkRow.h"
#include "Doldraven/UiController/Streaming/DialogEditCdnSettingForm.h"
#include "Doldraven/UiController/Streaming/LimitedTextEdit.h"
#include "Doldraven/UiController/Streaming/StreamPlatforms.h"
#include "Doldraven/Util/Cloud/CorvellCloud.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/Util/Tool.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QScreen>

namespace {

constexpr QSize DIALOG_SIZE(567, 720);
constexpr QSize DEFAULT_RESOLUTION(1920, 1080);

void selectData(QComboBox* box, const QVariant& data, int otherwise)
{
    const int index = box->findData(data);
    box->setCurrentIndex(index >= 0 ? index : otherwise);
}

} // namespace

DialogEditCdnSetting::DialogEditCdnSetting(QWidget* parent)
    : FramelessDialog(parent), m_form(std::make_unique<Form>(body())),
      m_ok(addButton("btnOk", "LAB_OK", Primary))
{
    setObjectName("DialogEditCdnSetting");
    setFixedSize(DIALOG_SIZE.boundedTo(screen()->availableSize()));
    // Aligns the buttons with the form's margin.
    m_ok->parentWidget()->setContentsMargins(8, 8, 8, 4);
    connect(m_ok, &QPushButton::clicked, this, &QDialog::accept);
    connect(addButton("btnClose", "LAB_CANCEL"), &QPushButton::clicked, this, &QDialog::reject);

    connect(m_form->platform, &QComboBox::currentIndexChanged, this, &DialogEditCdnSetting::onPlatformChosen);
    connect(m_form->format, &QComboBox::currentIndexChanged, this, &DialogEditCdnSetting::slotDeviceChanged);
    connect(m_form->link, &AccountLinkRow::linking, m_form->platform, &QWidget::setDisabled);
    connect(m_form->link, &AccountLinkRow::connectFinish, this, &DialogEditCdnSetting::onLinked);
    connect(m_form->publish, &QComboBox::currentIndexChanged, this, &DialogEditCdnSetting::updateRows);
    for (QLineEdit* edit : {m_form->channel, m_form->url, m_form->key, m_form->bitrate})
        connect(edit, &QLineEdit::textChanged, this, &DialogEditCdnSetting::checkEnableConfirm);
    for (LimitedTextEdit* edit : {m_form->title, m_form->description})
        connect(edit, &LimitedTextEdit::textChanged, this, &DialogEditCdnSetting::checkEnableConfirm);
}

DialogEditCdnSetting::~DialogEditCdnSetting() = default;

void DialogEditCdnSetting::setCdnInfo(const StreamProfileInfo2& target, bool editMode)
{
    m_target = target;
    m_target.type = streamPlatform(target.type).type;
    if (target.id.isEmpty()) m_target.id = GlobalSettingController::getInstance()->newStreamProfileId(false);
    m_editMode = editMode;
    // A Facebook target also needs the account's list of places to post.
    m_ready = editMode && m_target.type != CDN_FACEBOOK;

    setTitleId(editMode ? "LAB_STREAMING_PLATFORMS" : "LAB_ADD_STREAM");
    {
        const QSignalBlocker blocker(m_form->platform);
        selectData(m_form->platform, int(m_target.type), 0);
    }
    m_form->serviceName->setText(m_target.displayName());
    m_form->channel->setText(target.channel);
    m_form->url->setText(target.serverUrl);
    m_form->key->setText(target.key);
    m_form->bitrate->setText(QString::number(target.bitRate));
    selectData(m_form->fps, target.fps, m_form->fps->count() - 1);
    showPlatform();
    if (editMode && m_target.type == CDN_FACEBOOK) readFacebookPages();
}

void DialogEditCdnSetting::onPlatformChosen()
{
    m_target.type = CDN_TYPE(m_form->platform->currentData().toInt());
    m_ready = false;
    // An account of the platform that was chosen before may be linked already.
    GlobalSettingController::getInstance()->removeStreamProfileKey(m_target.id);
    showPlatform();
}

// Sets everything that depends on the platform.
void DialogEditCdnSetting::showPlatform()
{
    const StreamPlatform& platform = streamPlatform(m_target.type);
    m_form->link->setTarget(platform.type, m_target.id);

    const bool portrait = isPortraitTarget(m_target);
    m_form->resolution->clear();
    for (const QSize size : platform.resolutions)
        m_form->resolution->addItem(resolutionText(portrait ? size.transposed() : size), size);
    selectData(m_form->resolution, m_target.size(), int(platform.resolutions.indexOf(DEFAULT_RESOLUTION)));

    m_form->privacy->clear();
    for (const auto& [textId, value] : platform.privacies)
        m_form->privacy->addItem(uiText(textId), QString(value));
    selectData(m_form->privacy, m_target.privacy, m_form->privacy->count() - 1);

    m_form->title->reset(m_editMode ? m_target.title : QString(), platform.titleMax);
    m_form->description->reset(m_editMode ? m_target.desc : QString(), platform.descriptionMax);
    Texts::bind(m_form->bitrateHint, platform.bitrateHintId);
    fillFormats(codecOf(m_target.encoder));
    updateRows();
    checkEnableConfirm();
}

void DialogEditCdnSetting::onLinked(const CloudResult& result)
{
    if (result.code != CloudResult::PlatformLinked) return showFailure(result);
    m_ready = true;
    QString accountId, mail;
    GlobalSettingController::getInstance()->getStreamProfileInfo2AccoutIdAndName(m_target.id, accountId,
                                                                                 m_target.channel, mail);
    if (m_target.type == CDN_FACEBOOK) fillPublishList({});
    updateRows();
    checkEnableConfirm();
}

void DialogEditCdnSetting::readFacebookPages()
{
    m_form->publish->clear();
    m_form->publishRow->setEnabled(false);
    const auto onPages = [this](const CloudResult& result) {
        if (result.code != CloudResult::PlatformLinked) return showFailure(result);
        QString pageId, name;
        int kind = 0;
        GlobalSettingController::getInstance()->getStreamProfileInfo2FbPageIdAndName(m_target.id, pageId,
                                                                                     name, kind);
        fillPublishList(pageId);
        m_ready = true;
        checkEnableConfirm();
    };
    CorvellCloud::getInstance()->getFacebookUserAndPages(m_target.id, {this, onPages});
}

void DialogEditCdnSetting::fillPublishList(const QString& selectedId)
{
    const QSignalBlocker blocker(m_form->publish);
    m_form->publish->clear();
    int selected = 0;
    for (const FbPageInfo& page : CorvellCloud::getInstance()->getFbPageList()) {
        if (page.id == selectedId) selected = m_form->publish->count();
        const char* kindId = page.kind == FbPageInfo::Page ? "LAB_STREAM_FB_F" : "LAB_STREAM_FB_P";
        m_form->publish->addItem(uiText(kindId) + " - " + page.name, QVariant::fromValue(page));
    }
    m_form->publish->setCurrentIndex(selected);
    m_form->publishRow->setEnabled(true);
    updateRows();
}

void DialogEditCdnSetting::showFailure(const CloudResult& result)
{
    MessageDialog::notify(this, PRODUCT_DISPLAY_NAME, CorvellCloud::describe(result),
                          result.code == CloudResult::NotSetUp ? uiText("LAB_STREAM_USE_RTMP") : QString());
}

void DialogEditCdnSetting::setVideoFormats(const QList<VideoCodec>& formats)
{
    m_videoFormats = formats;
    fillFormats(codecOf(m_form->format->currentText()));
}

void DialogEditCdnSetting::fillFormats(VideoCodec selected)
{
    // The stored format stays in the list even if no encoder for it is known yet. Otherwise saving any other
    // change would downgrade the target.
    QStringList formats{nameOf(VideoCodec::H264)};
    if (streamPlatform(m_target.type).choosesFormat)
        for (const VideoCodec codec : {VideoCodec::HEVC, VideoCodec::AV1})
            if (m_videoFormats.contains(codec) || codecOf(m_target.encoder) == codec)
                formats << nameOf(codec);
    m_form->format->clear();
    m_form->format->addItems(formats);
    m_form->format->setCurrentText(nameOf(selected));
}

void DialogEditCdnSetting::slotDeviceChanged()
{
    const QString format = m_form->format->currentText();
    m_form->av1Warning->setHidden(format.isEmpty() ||
                                  Tool::getInstance()->checkAv1EncoderSupported(false, format));
}

void DialogEditCdnSetting::updateRows()
{
    const StreamPlatform& platform = streamPlatform(m_target.type);
    const bool custom = platform.type == CDN_RTMP;
    const bool linked = m_editMode || m_ready;
    m_form->platform->setVisible(!m_editMode);
    m_form->serviceName->setVisible(m_editMode);
    m_form->serverRows->setVisible(custom);
    m_form->link->setVisible(!linked);
    m_form->titleRow->setVisible(linked && platform.titleMax > 0);
    m_form->descriptionRow->setVisible(linked && platform.descriptionMax > 0);
    const bool facebook = platform.type == CDN_FACEBOOK;
    // What a page posts is public.
    const bool onPage =
        facebook && m_form->publish->currentData().value<FbPageInfo>().kind == FbPageInfo::Page;
    m_form->publishRow->setVisible(facebook);
    m_form->privacyRow->setVisible(!onPage);
    m_form->postingRow->setVisible(linked && !platform.privacies.isEmpty());
    m_form->accountRows->setVisible(!custom);
    m_form->videoRows->setVisible(custom || linked);
    m_form->formatRow->setVisible(platform.choosesFormat);
}

void DialogEditCdnSetting::checkEnableConfirm()
{
    const QString url = serverUrlIn(m_form->url->text());
    m_form->urlWarning->setHidden(url.isEmpty() || isRtmpUrl(url));
    const StreamProfileInfo2 target = enteredTarget();
    const StreamPlatform& platform = streamPlatform(target.type);
    m_form->bitrateWarning->setText(
        uiText("LAB_STREAM_BITRATE_RANGE").arg(platform.minBitrate).arg(platform.maxBitrate));
    m_form->bitrateWarning->setHidden(m_form->bitrate->text().isEmpty() || hasValidBitrate(target));
    m_ok->setEnabled(canSaveStreamTarget(target, m_ready));
}

StreamProfileInfo2 DialogEditCdnSetting::enteredTarget() const
{
    StreamProfileInfo2 target = m_target;
    if (target.type == CDN_RTMP) {
        target.channel = m_form->channel->text();
        target.serverUrl = serverUrlIn(m_form->url->text());
        target.key = streamKeyIn(m_form->key->text());
    }
    target.resolution = resolutionText(m_form->resolution->currentData().toSize());
    target.fps = m_form->fps->currentData().toInt();
    target.bitRate = m_form->bitrate->text().toInt();
    target.encoder = m_form->format->currentText();
    target.title = m_form->title->text();
    target.desc = m_form->description->text();
    target.privacy = m_form->privacy->currentData().toString();
    return target;
}

void DialogEditCdnSetting::accept()
{
    auto* settings = GlobalSettingController::getInstance();
    const StreamProfileInfo2 target = enteredTarget();
    if (!settings->setStreamProfileInfo2(target.id, target.type, target.channel, target.serverUrl, target.key,
                                         target.bitRate, target.resolution, target.fps, target.encoder)) {
        MessageDialog::inform(this, PRODUCT_DISPLAY_NAME, uiText("LAB_STREAM_KEY_NOT_SAVED"));
        return;
    }
    settings->setStreamProfileInfo2Title(target.id, target.title, target.desc, target.privacy);
    if (target.type == CDN_FACEBOOK) {
        const auto page = m_form->publish->currentData().value<FbPageInfo>();
        settings->setStreamProfileInfo2FbPageIdAndName(target.id, page.id, page.name, page.kind);
    }
    emit addNewStream(target.id, target.type, target.channel, target.size(), target.fps);
    FramelessDialog::accept();
}

void DialogEditCdnSetting::reject()
{
    // Before the target is removed, so that the link cannot store anything in it any more.
    m_form->link->stop();
    if (!m_editMode) GlobalSettingController::getInstance()->removeStreamProfileKey(m_target.id);
    FramelessDialog::reject();
}
