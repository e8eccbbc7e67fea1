#include "Doldraven/UiController/Streaming/DialogEditCdnSettingForm.h"

#include "Doldraven/UiController/Streaming/AccountLinkRow.h"
#include "Doldraven/UiController/Streaming/LimitedTextEdit.h"
#include "Doldraven/UiController/Streaming/StreamPlatforms.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include "ui/widgets/BYCombobox.h"
#include <QBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QRegularExpressionValidator>
#include <QScrollArea>

namespace {

constexpr int FIELD_HEIGHT = 32;
constexpr int ROW_SPACING = 14;

template <class Control>
Control* control(const char* objectName)
{
    auto* widget = new Control;
    widget->setObjectName(objectName);
    widget->setFixedHeight(FIELD_HEIGHT);
    return widget;
}

QLabel* label(const char* objectName, const char* cssClass, const char* textId = nullptr)
{
    auto* widget = new QLabel;
    widget->setObjectName(objectName);
    widget->setTextFormat(Qt::PlainText);
    Look::setClass(widget, cssClass);
    if (textId) Texts::bind(widget, textId);
    return widget;
}

QWidget* box(QBoxLayout::Direction direction, int spacing, const QWidgetList& widgets)
{
    auto* container = new QWidget;
    auto* layout = new QBoxLayout(direction, container);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(spacing);
    for (QWidget* widget : widgets) layout->addWidget(widget);
    return container;
}

QWidget* column(int spacing, const QWidgetList& widgets)
{
    return box(QBoxLayout::TopToBottom, spacing, widgets);
}

// Controls below their caption.
QWidget* field(const char* objectName, const char* captionId, const QWidgetList& controls)
{
    QWidget* row = column(6, QWidgetList{label("", "fieldName", captionId)} + controls);
    row->setObjectName(objectName);
    return row;
}

// Two fields of equal width. A hidden one keeps its place.
QWidget* pair(QWidget* left, QWidget* right)
{
    QSizePolicy half(QSizePolicy::Ignored, QSizePolicy::Preferred);
    half.setRetainSizeWhenHidden(true);
    half.setHorizontalStretch(1);
    left->setSizePolicy(half);
    right->setSizePolicy(half);
    return box(QBoxLayout::LeftToRight, 24, {left, right});
}

} // namespace

DialogEditCdnSetting::Form::Form(QWidget* parent)
{
    auto* contents = new QWidget;
    contents->setObjectName("cdnForm");
    auto* rows = new QVBoxLayout(contents);
    rows->setContentsMargins(24, 20, 24, 0);
    rows->setSpacing(ROW_SPACING);
    rows->addWidget(createServiceRow());
    rows->addWidget(createServerRows());
    rows->addWidget(createAccountRows());
    rows->addWidget(createVideoRows());
    rows->addStretch(1);

    // Scrolls only on a screen that is lower than the dialog.
    auto* scroll = new QScrollArea;
    scroll->setWidgetResizable(true);
    scroll->setFocusPolicy(Qt::NoFocus);
    scroll->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    scroll->setWidget(contents);
    auto* layout = new QVBoxLayout(parent);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(scroll);
}

QWidget* DialogEditCdnSetting::Form::createServiceRow()
{
    platform = control<BYCombobox>("cbPlatform");
    for (const StreamPlatform& entry : streamPlatforms())
        platform->addItem(cdnName(entry.type), int(entry.type));
    serviceName = label("lbServiceName", "");
    serviceName->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    return field("widgetService", "LAB_STREAM_SERVICE", {platform, serviceName});
}

QWidget* DialogEditCdnSetting::Form::createServerRows()
{
    channel = control<QLineEdit>("lineEditChannel");
    url = control<QLineEdit>("lineEditUrl");
    url->setPlaceholderText("rtmp://");
    urlWarning = label("labelFormatWarning", "errorLabel", "LAB_SERVER_WRONG");
    key = control<QLineEdit>("lineEditKey");
    key->setEchoMode(QLineEdit::Password);
    QLabel* hint = label("lbServerHint", "rowInfo", "LAB_STREAM_RTMP_HINT");
    hint->setWordWrap(true);
    serverRows = column(ROW_SPACING, {field("widgetChannel", "LAB_CHANNEL_NAME", {channel}),
                                      field("widgetUrlContent", "LAB_SERVER", {url, urlWarning}),
                                      field("widgetKey", "LAB_GOLDEN_KEY", {key, hint})});
    return serverRows;
}

QWidget* DialogEditCdnSetting::Form::createAccountRows()
{
    link = new AccountLinkRow;
    publish = control<BYCombobox>("cbPublish");
    publishRow = field("widgetPublish", "LAB_STREAM_FB_LOCATION", {publish});
    title = new LimitedTextEdit("lineEditTitle", "lbTitleWarning", 52);
    titleRow = field("widgetTitle", "LAB_STREAM_YT_TITLE", {title});
    description = new LimitedTextEdit("txtEditDescription", "lbDescWarning", 60);
    descriptionRow = field("widgetDescription", "LAB_DESCRIPTION", {description});
    privacy = control<BYCombobox>("cbbxPrivacy");
    privacyRow = field("widgetPrivacy", "LAB_PRIVACY", {privacy});
    postingRow = box(QBoxLayout::LeftToRight, 24, {publishRow, privacyRow});
    accountRows = column(ROW_SPACING, {link, titleRow, descriptionRow, postingRow});
    return accountRows;
}

QWidget* DialogEditCdnSetting::Form::createVideoRows()
{
    QLabel* line = label("", "line");
    line->setFixedHeight(1);

    resolution = control<BYCombobox>("cbResolution");
    fps = control<BYCombobox>("cbFps");
    for (const int rate : {60, 30}) fps->addItem(QString::number(rate), rate);

    bitrate = control<QLineEdit>("lineEditBitrate");
    bitrate->setValidator(new QRegularExpressionValidator(QRegularExpression("[0-9]{0,6}"), bitrate));
    QLabel* unit = label("lbUnit", "fieldName");
    unit->setText("kbps");
    format = control<BYCombobox>("cbStreamingVideoFormat");
    formatRow = field("vWFormat", "LAB_SOURCE_FORMAT", {format});

    av1Warning = label("labWarning_2", "errorLabel", "LAB_AV1_NO_SUPPORT_DEVICE");
    bitrateWarning = label("lbBitrateWarning", "errorLabel");
    bitrateHint = label("lbMax", "rowInfo");
    QLabel* audioHint = label("lbAudioCh", "rowInfo");
    Texts::onLanguageChange(audioHint, [audioHint] {
        audioHint->setText(
            QStringLiteral("%1 %2, %3 128kbps")
                .arg(uiText("LAB_AUDIO"), uiText("LAB_TWO_CHANNEL"), uiText("LAB_AUDIO_BITRATE_SETTING")));
    });

    QWidget* bitrateRow = field("", "LAB_VIDEO_BIT_RATE", {box(QBoxLayout::LeftToRight, 8, {bitrate, unit})});
    videoRows = column(
        ROW_SPACING,
        {line, pair(field("", "LAB_RESOLUTION", {resolution}), field("", "LAB_REFRESH_RATE", {fps})),
         pair(bitrateRow, formatRow), column(4, {av1Warning, bitrateWarning, audioHint, bitrateHint})});
    videoRows->setObjectName("widgetVideo");
    return videoRows;
}
