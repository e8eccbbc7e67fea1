#include "Doldraven/UiController/Streaming/widgetMultiCdn.h"

#include "Doldraven/Manager/CGraphManager.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "Doldraven/Manager/Output/EncoderChoice.h"
#include "Doldraven/UiController/OnAirState.h"
#include "Doldraven/UiController/Streaming/DialogEditCdnSetting.h"
#include "Doldraven/UiController/Streaming/widgetStreamPlatformItem.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "ui/Build.h"
#include "ui/Endpoints.h"
#include "ui/Look.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include <QBoxLayout>
#include <QLabel>
#include <QPushButton>
#include <optional>

namespace {

GlobalSettingController& settings()
{
    return *GlobalSettingController::getInstance();
}

bool isDualStreamProfile()
{
    return settings().getIsDualStreamMode(settings().getCurrentProfile());
}

// The formats for which a stream would not fall back to H.264. The first call is slow.
QList<VideoCodec> encodableFormats()
{
    const SupportedEncoders supported = SupportedEncoders::query();
    const auto encoderFor = [&](VideoCodec codec) {
        auto encoder = QVXSDK::Encoder::VIDEO_ENCODER_NONE;
        return findVideoEncoder(supported, nameOf(codec), false, encoder).ok() ? std::optional(encoder)
                                                                               : std::nullopt;
    };
    QList formats{VideoCodec::HEVC, VideoCodec::AV1};
    formats.removeIf([&](VideoCodec codec) { return encoderFor(codec) == encoderFor(VideoCodec::H264); });
    return formats;
}

// Runs on a graph's worker because shutdown waits for those before it stops the SDK.
void probeVideoFormats(DialogEditCdnSetting* editor)
{
    const CGraphManager* graph = CSceneManager::singleton()->getMainGraph();
    if (!graph || !graph->sdkGraph()) return;
    graph->sdkGraph()->post([](SdkGraph::QvxGraph&) { return encodableFormats(); }, editor,
                            [editor](const QList<VideoCodec>& formats) { editor->setVideoFormats(formats); });
}

QPushButton* createButton(const char* objectName, const char* textId, const char* cssClass)
{
    auto* button = new QPushButton;
    button->setObjectName(objectName);
    button->setFixedHeight(32);
    button->setAutoDefault(false);
    button->setFocusPolicy(Qt::TabFocus);
    Look::setClass(button, cssClass);
    Texts::bind(button, textId);
    return button;
}

} // namespace

widgetMultiCdn::widgetMultiCdn(QWidget* parent)
    : QWidget(parent), m_rows(new QVBoxLayout), m_emptyHint(new QLabel)
{
    setObjectName("mainCDNWidget");
    auto* line = new QLabel;
    line->setFixedHeight(1);
    Look::setClass(line, "line");

    m_emptyHint->setWordWrap(true);
    m_emptyHint->setAlignment(Qt::AlignCenter);
    m_emptyHint->setContentsMargins(0, 48, 0, 0);
    Look::setClass(m_emptyHint, "fieldName");
    Texts::bind(m_emptyHint, "LAB_STREAM_NO_TARGETS");
    m_rows->setSpacing(4);

    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(16, 16, 16, 0);
    column->setSpacing(12);
    column->addLayout(createToolRow());
    column->addWidget(line);
    QLabel* note = Build::addText(column, "rowInfo", "LAB_STREAM_CHANGES_APPLY_NEXT", "labelNextStream");
    column->addLayout(m_rows);
    column->addWidget(m_emptyHint);
    column->addStretch();

    // Whoever switches a target off must not believe that its stream has ended.
    const OnAirState& state = OnAirState::instance();
    note->setVisible(state.isStreaming());
    connect(&state, &OnAirState::streamingChanged, note, &QWidget::setVisible);
}

QLayout* widgetMultiCdn::createToolRow()
{
    m_horizontalTab = createButton("btnHorizontalTab", "LAB_COMPUTER_LIVE", "orientationTab");
    m_verticalTab = createButton("btnVerticalTab", "LAB_MOBILE_LIVE", "orientationTab");
    m_tabs = new QWidget;
    m_tabs->setObjectName("widgetOrientationTabs");
    auto* tabs = new QHBoxLayout(m_tabs);
    tabs->setContentsMargins(0, 0, 0, 0);
    tabs->setSpacing(8);
    for (QPushButton* tab : {m_horizontalTab, m_verticalTab}) {
        tab->setCheckable(true);
        tab->setAutoExclusive(true);
        tabs->addWidget(tab);
        connect(tab, &QPushButton::clicked, this, &widgetMultiCdn::refreshPlatformList);
    }

    QPushButton* add = createButton("btnAdd", "LAB_ADD_STREAM", "normalBtn");
    connect(add, &QPushButton::clicked, this, &widgetMultiCdn::addTarget);

    auto* row = new QHBoxLayout;
    row->addWidget(m_tabs);
    row->addStretch();
    row->addWidget(add);
    return row;
}

void widgetMultiCdn::showEvent(QShowEvent* event)
{
    QWidget::showEvent(event);
    m_horizontalTab->setChecked(true);
    refreshPlatformList();
}

bool widgetMultiCdn::showsVerticalTargets() const
{
    return isDualStreamProfile() && m_verticalTab->isChecked();
}

void widgetMultiCdn::refreshPlatformList()
{
    m_tabs->setVisible(isDualStreamProfile());
    for (auto* row : findChildren<widgetStreamPlatformItem*>()) {
        // A row's menu may still be handling the click that led here.
        row->setParent(nullptr);
        row->deleteLater();
    }
    const QStringList ids = settings().getVerticalProfileList(showsVerticalTargets());
    for (const QString& id : ids) {
        auto* row = new widgetStreamPlatformItem(settings().getStreamProfileInfo2(id));
        connect(row, &widgetStreamPlatformItem::enableToggled, this,
                [](const QString& id, bool enable) { settings().setStreamProfileInfo2Enable(id, enable); });
        // Queued, so that the menu has closed before a dialog opens.
        connect(row, &widgetStreamPlatformItem::editPlatform, this, &widgetMultiCdn::editTarget,
                Qt::QueuedConnection);
        connect(row, &widgetStreamPlatformItem::removePlatform, this, &widgetMultiCdn::removeTarget,
                Qt::QueuedConnection);
        m_rows->addWidget(row);
        row->show();
    }
    m_emptyHint->setVisible(ids.isEmpty());
}

void widgetMultiCdn::addTarget()
{
    // Without the cloud service no account can be linked, and only the user's own server is left.
    const bool linksAccounts = !Endpoints::value("Cloud/GlobalClientId").isEmpty();
    runEditor({.id = settings().newStreamProfileId(showsVerticalTargets()),
               .type = linksAccounts ? CDN_TWITCH : CDN_RTMP},
              false);
}

void widgetMultiCdn::editTarget(const QString& id)
{
    StreamProfileInfo2 target = settings().getStreamProfileInfo2(id);
    target.encoder = settings().getStreamVideoFormat(id);
    runEditor(target, true);
}

void widgetMultiCdn::runEditor(const StreamProfileInfo2& target, bool editMode)
{
    auto* editor = new DialogEditCdnSetting(this);
    editor->setAttribute(Qt::WA_DeleteOnClose);
    editor->setCdnInfo(target, editMode);
    connect(editor, &DialogEditCdnSetting::addNewStream, this, &widgetMultiCdn::refreshPlatformList);
    connect(DeviceManager::singleton(), &DeviceManager::signalDeviceChanged, editor,
            &DialogEditCdnSetting::slotDeviceChanged);
    probeVideoFormats(editor);
    // Quitting the program ends exec() without reject(), which removes an account that was linked already.
    if (editor->exec() != QDialog::Accepted && !editMode) settings().removeStreamProfileKey(target.id);
}

void widgetMultiCdn::removeTarget(const QString& id)
{
    if (!MessageDialog::confirm(this, uiText("LAB_DELETE_SOURCE"), uiText("LAB_DELETE_SOURCE_CONTENT"),
                                settings().getStreamProfileInfo2(id).displayName(),
                                uiText("LAB_DELETE_SOURCE")))
        return;
    settings().removeStreamProfileKey(id);
    refreshPlatformList();
}
