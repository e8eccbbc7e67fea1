#include "Doldraven/UiController/Settings/Output/WidgetAboutOutputPage.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Output/EncoderChoice.h"
#include "Doldraven/UiController/OnAirState.h"
#include "Doldraven/UiController/Settings/Output/RecordChoices.h"
#include "Doldraven/UiController/Sources/PanelWidgets.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/Util/Tool.h"
#include "ui/AutoLogger.h"
#include "ui/Build.h"
#include "ui/Texts.h"
#include "ui/widgets/BYCombobox.h"
#include "ui/widgets/BYMouseEventLabel.h"
#include <QCheckBox>
#include <QLineEdit>
#include <QRegularExpressionValidator>

namespace {

constexpr int stereo = 2, surround = 6;

GlobalSettingController& settings()
{
    return *GlobalSettingController::getInstance();
}

// What the next recording will use

int usedChannels()
{
    return settings().getIsVoiceMode(settings().getCurrentProfile()) ? stereo
                                                                     : settings().getRecordAudioChannel();
}

int usedAudioBitrate()
{
    return recordAudioBitrate(settings().getRecordAudioBitrate(), usedChannels());
}

RecordChoices::VideoFormats videoFormats()
{
    const auto* scenes = CSceneManager::singleton();
    return RecordChoices::videoFormats(codecOf(settings().getRecordVideoFormat()),
                                       scenes->videoEncoderSupport(), scenes->isMainGraphHdr());
}

QString usedProfile(VideoCodec codec)
{
    const QString stored = settings().getRecordH264Config();
    return RecordChoices::profiles(codec).contains(stored) ? stored : QStringLiteral("MAIN");
}

// Stores it, in place of values that do not fit the channels or the encoders of this computer.
void storeUsedValues()
{
    const int bitrate = usedAudioBitrate();
    if (bitrate != settings().getRecordAudioBitrate()) settings().setRecordAudioBitrate(bitrate);
    const RecordChoices::VideoFormats formats = videoFormats();
    if (!formats.isFinal) return;
    const QString format = nameOf(formats.used), profile = usedProfile(formats.used);
    if (format != settings().getRecordVideoFormat()) settings().setRecordVideoFormat(format);
    if (profile != settings().getRecordH264Config()) settings().setRecordH264Config(profile);
}

// A row for fields of equal width.
QHBoxLayout* addRow(QVBoxLayout* column)
{
    return Build::row(Build::add<QWidget>(column, {}), {}, 24);
}

QWidget* addCell(QBoxLayout* row)
{
    auto* cell = Build::add<QWidget>(row, {});
    cell->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    row->setStretchFactor(cell, 1);
    row->setAlignment(cell, Qt::AlignBottom); // keeps the controls level when only one name needs two lines
    return cell;
}

// A control below its name. Its parent widget holds both, so that they can be hidden together.
template <class Control>
Control* addField(QBoxLayout* row, const char* objectName, const char* nameId, QLabel** name = nullptr)
{
    auto* control = new Control;
    control->setObjectName(objectName);
    QLabel* const label = Build::addField(Build::column(addCell(row)), nameId, control);
    label->setWordWrap(true);
    if (name) *name = label;
    return control;
}

// A stored value that is not offered joins the list, so that the page never shows another one than is used.
void showValue(BYCombobox* list, QStringList offered, const QString& value)
{
    if (!offered.contains(value)) offered << value;
    PanelWidgets::showChoices(list, offered, offered.indexOf(value));
}

} // namespace

WidgetAboutOutputPage::WidgetAboutOutputPage(QWidget* parent) : QWidget(parent)
{
    const AutoLogger trace("WidgetAboutOutputPage::WidgetAboutOutputPage");
    setObjectName("WidgetAboutOutputPage");
    QVBoxLayout* page = Build::column(this, {16, 16, 16, 16}, 12);
    m_lockedNote = Build::addText(page, "rowInfo", "LAB_SETTINGS_LOCKED_ON_AIR", "labelLocked");
    m_form = Build::add<QWidget>(page, "containerRecord");
    page->addStretch();

    QVBoxLayout* form = Build::column(m_form, {}, 12);
    createTitleRow(form);
    createBasicRows(form);
    createEncoderRows(form);

    connect(&OnAirState::instance(), &OnAirState::changed, this, &WidgetAboutOutputPage::updateUi);
    connect(CSceneManager::singleton(), &CSceneManager::emitUpdateEncoderFinished, this, [this] {
        storeUsedValues();
        showVideoFormat();
    });
    connect(DeviceManager::singleton(), &DeviceManager::signalDeviceChanged, this,
            &WidgetAboutOutputPage::showAv1Warning);
    Texts::onLanguageChange(this, [this] { updateUi(); });
}

void WidgetAboutOutputPage::createTitleRow(QVBoxLayout* column)
{
    QHBoxLayout* row = Build::row(Build::add<QWidget>(column, {}));
    row->parentWidget()->setFixedHeight(Build::controlHeight);
    auto* title = Build::add<BYMouseEventLabel>(row, "labelRecordTitle", "groupTitle");
    m_title = title;
    row->setStretchFactor(title, 1);
    m_expand = Build::add<QCheckBox>(row, "checkBoxRecordExpand");
    m_expand->setFixedSize(Build::controlHeight, Build::controlHeight);
    m_expand->setFocusPolicy(Qt::TabFocus);
    Texts::bindToolTip(m_expand, "LAB_RECORD_ENCODER_SETTINGS");
    connect(m_expand, &QCheckBox::toggled, this, [this](bool expand) {
        settings().setIsRecordProfileExpand(expand);
        m_encoderRows->setVisible(expand);
    });
    connect(title, &BYMouseEventLabel::MouseReleaseSignal, this, [this] {
        if (m_expand->isVisible()) m_expand->click();
    });
    Build::add<QLabel>(column, {}, "line")->setFixedHeight(1);
}

void WidgetAboutOutputPage::createBasicRows(QVBoxLayout* column)
{
    QHBoxLayout* video = addRow(column);
    m_videoRow = video->parentWidget();
    m_videoMode = addField<BYCombobox>(video, "cbRecordResolution", "LAB_RESOLUTION");
    m_videoBitrate = addField<QLineEdit>(video, "lineEditRecordVideoBitrate", "LAB_RECORD_VIDEO_BITRATE");
    m_videoBitrate->setValidator(
        new QRegularExpressionValidator(QRegularExpression("[0-9]{0,6}"), m_videoBitrate));

    QHBoxLayout* audio = addRow(column);
    m_channels = addField<BYCombobox>(audio, "cbRecordAudioChannel", "LAB_AUDIO_CHANNEL");
    m_audioBitrate = addField<BYCombobox>(audio, "cbRecordAudioBitrate", "LAB_RECORD_AUDIO_BITRATE");

    storeChoice(m_videoMode, [](int mode) { settings().setRecordResolutionFpsIndex(mode); });
    connect(m_videoBitrate, &QLineEdit::editingFinished, this, [this] {
        if (!OnAirState::instance().isOnAir())
            settings().setRecordVideoBitrate(RecordChoices::videoBitrate(m_videoBitrate->text()));
        updateUi();
    });
    storeChoice(m_channels,
                [](int index) { settings().setRecordAudioChannel(index == 1 ? surround : stereo); });
    storeChoice(m_audioBitrate,
                [this](int) { settings().setRecordAudioBitrate(m_audioBitrate->currentText().toInt()); });
}

void WidgetAboutOutputPage::createEncoderRows(QVBoxLayout* column)
{
    m_encoderRows = Build::add<QWidget>(column, {});
    QVBoxLayout* rows = Build::column(m_encoderRows, {}, 12);
    QHBoxLayout* video = addRow(rows);
    m_format = addField<BYCombobox>(video, "cbRecordVideoFormat", "LAB_SOURCE_FORMAT");
    m_profile = addField<BYCombobox>(video, "cbRecordH264Config", "LAB_H264_CONFIG", &m_profileName);
    m_av1Warning = Build::addText(rows, "errorLabel", "LAB_AV1_NO_SUPPORT_DEVICE", "labWarning_2");
    QHBoxLayout* encoder = addRow(rows);
    m_gop = addField<BYCombobox>(encoder, "cbRecordGop", "LAB_GOP");
    addCell(encoder); // keeps the other half free
    m_nvidiaPreset = addField<BYCombobox>(addRow(rows), "cbRecordPreset", "LAB_NV_PRESET");

    storeChoice(m_format, [this](int) { settings().setRecordVideoFormat(m_format->currentText()); });
    storeChoice(m_profile, [this](int) { settings().setRecordH264Config(m_profile->currentText()); });
    storeChoice(m_gop, [this](int) { settings().setRecordGop(m_gop->currentText().toInt()); });
    storeChoice(m_nvidiaPreset, [](int index) { settings().setRecordNvPreset(index + 1); });
}

void WidgetAboutOutputPage::storeChoice(const BYCombobox* list, std::function<void(int)> store)
{
    connect(list, &QComboBox::currentIndexChanged, this, [this, store](int index) {
        // A recording may have begun since the list was opened.
        if (!OnAirState::instance().isOnAir()) {
            store(index);
            storeUsedValues();
            updateGraphResolutionFps();
        }
        updateUi();
    });
}

void WidgetAboutOutputPage::showEvent(QShowEvent* event)
{
    QWidget::showEvent(event);
    storeUsedValues();
    updateUi();
}

void WidgetAboutOutputPage::updateUi()
{
    const AutoLogger trace("WidgetAboutOutputPage::updateUi");
    const QString profile = settings().getCurrentProfile();
    const bool voice = settings().getIsVoiceMode(profile), dual = settings().getIsDualStreamMode(profile);
    m_title->setText(dual ? uiText("LAB_COMPUTER_LIVE") + '/' + uiText("LAB_MOBILE_LIVE")
                          : uiText(voice ? "LAB_VOICE_RECORD" : "LAB_RECORD"));
    m_expand->setChecked(settings().getIsRecordProfileExpand());
    m_expand->setVisible(!voice);
    m_videoRow->setVisible(!voice);
    m_channels->parentWidget()->setVisible(!voice);
    m_encoderRows->setVisible(!voice && m_expand->isChecked());

    PanelWidgets::showChoices(m_videoMode,
                              RecordChoices::videoModes(!dual && settings().getIsPortraitMode(profile)),
                              RecordChoices::usedVideoMode(settings().getRecordResolutionFpsIndex()));
    m_videoBitrate->setText(QString::number(settings().getRecordVideoBitrate()));
    showAudio();
    showVideoFormat();
    showValue(m_gop, {"1", "2", "3", "4", "5"}, QString::number(settings().getRecordGop()));

    const bool locked = OnAirState::instance().isOnAir();
    m_lockedNote->setVisible(locked);
    m_form->setDisabled(locked);
}

void WidgetAboutOutputPage::showAudio()
{
    const int channels = usedChannels();
    PanelWidgets::showChoices(m_channels, {"2", "5.1"}, channels == surround);
    showValue(m_audioBitrate, RecordChoices::audioBitrates(channels), QString::number(usedAudioBitrate()));
}

void WidgetAboutOutputPage::showVideoFormat()
{
    const RecordChoices::VideoFormats formats = videoFormats();
    QStringList offered;
    for (const VideoCodec codec : formats.offered) offered << nameOf(codec);
    showValue(m_format, offered, nameOf(formats.used));
    showAv1Warning();

    const QStringList profiles = RecordChoices::profiles(formats.used);
    PanelWidgets::showChoices(m_profile, profiles, profiles.indexOf(usedProfile(formats.used)));
    Texts::bind(m_profileName, formats.used == VideoCodec::AV1    ? "LAB_AV1_CONFIG"
                               : formats.used == VideoCodec::HEVC ? "LAB_H265_CONFIG"
                                                                  : "LAB_H264_CONFIG");

    QStringList presets;
    for (int i = 1; i <= 7; ++i) presets << uiText(QStringLiteral("LAB_NV_PRESET_P%1").arg(i));
    PanelWidgets::showChoices(m_nvidiaPreset, presets, settings().getRecordNvPreset() - 1);
    m_nvidiaPreset->parentWidget()->setVisible(
        RecordChoices::hasNvidiaPreset(formats.used, CSceneManager::singleton()->videoEncoderSupport()));
}

void WidgetAboutOutputPage::showAv1Warning()
{
    m_av1Warning->setHidden(Tool::getInstance()->checkAv1EncoderSupported(true));
}

// The graphs have the format of the recording, so that nothing has to be scaled or mixed twice.
void WidgetAboutOutputPage::updateGraphResolutionFps()
{
    const auto* scenes = CSceneManager::singleton();
    if (!scenes->getOutputGraph()) return; // the scenes are about to be loaded, with the new values
    const VideoMode mode = recordVideoMode(settings().getRecordResolutionFpsIndex(),
                                           settings().getIsPortraitMode(settings().getCurrentProfile()));
    if (mode.size != scenes->getMainGraphSize() || float(mode.fps) != scenes->getMainGraphFps() ||
        settings().getRecordAudioChannel() != scenes->getAudioChannel())
        emit OnAirState::instance().rebuildRequested();
}
