#include "Doldraven/UiController/Streaming/DialogStreamManager.h"

#include "Doldraven/Manager/Output/StreamTargetInfo.h"
#include "Doldraven/UiController/Streaming/StreamPlatforms.h"
#include "Doldraven/UiController/Streaming/WidgetStreamListItem.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "ui/Build.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include <QButtonGroup>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>
#include <QStackedWidget>

namespace {

constexpr QSize DIALOG_SIZE(424, 500);
constexpr int ROW_HEIGHT = 40;
constexpr int DEFAULT_BIT_RATE = 2500, MIN_BIT_RATE = 100, MAX_BIT_RATE = 50000;

enum Page { Select, Edit };

GlobalSettingController& settings()
{
    return *GlobalSettingController::getInstance();
}

} // namespace

DialogStreamManager::DialogStreamManager(StartStream startStream, QWidget* parent)
    : FramelessDialog(parent), m_startStream(std::move(startStream)), m_rows(new QButtonGroup(this))
{
    setTitleId("LAB_STREAMING_PLATFORMS");
    setFixedSize(DIALOG_SIZE);
    m_pages = Build::add<QStackedWidget>(Build::column(body(), {16, 16, 16, 0}), "stackedWidget");
    createSelectPage();
    createEditPage();

    m_start = addButton("btnStartStream", "LAB_START_LIVE", Primary);
    m_add = addButton("btnAddStreamProfile", "LAB_ADD_STREAM");
    m_confirm = addButton("btnConfirmEdit", "LAB_OK", Primary);
    m_cancel = addButton("btnCancelEdit", "LAB_BTN_CANCEL");
    connect(m_start, &QPushButton::clicked, this, &DialogStreamManager::startStream);
    connect(m_add, &QPushButton::clicked, this, [this] { startEdit({}); });
    connect(m_confirm, &QPushButton::clicked, this, &DialogStreamManager::confirmEdit);
    connect(m_cancel, &QPushButton::clicked, this, &DialogStreamManager::cancelEdit);
}

void DialogStreamManager::createSelectPage()
{
    auto* page = new QWidget;
    m_pages->addWidget(page);
    QBoxLayout* column = Build::column(page, {}, 12);
    Texts::bind(Build::add<QLabel>(column, "label", "fieldName"), "LAB_SELECT_STREAM");
    m_list = Build::add<QListWidget>(column, "listWidget");
    m_list->setSelectionMode(QAbstractItemView::NoSelection);
    m_list->setFocusPolicy(Qt::NoFocus);
}

void DialogStreamManager::createEditPage()
{
    auto* page = new QWidget;
    m_pages->addWidget(page);
    QBoxLayout* column = Build::column(page, {}, 6);
    const auto addEdit = [&](const char* name, const char* captionId) {
        auto* edit = new QLineEdit;
        edit->setObjectName(name);
        edit->setFixedHeight(Build::controlHeight);
        Build::addField(column, captionId, edit);
        connect(edit, &QLineEdit::textChanged, this, &DialogStreamManager::checkEnableConfirm);
        return edit;
    };
    m_channel = addEdit("txtChannel", "LAB_CHANNEL_NAME");
    column->addSpacing(12);
    m_url = addEdit("txtServerUrl", "LAB_SERVER");
    m_url->setPlaceholderText("rtmp://");
    m_urlWarning = Build::add<QLabel>(column, "labelFormatWarning", "errorLabel");
    Texts::bind(m_urlWarning, "LAB_SERVER_WRONG");
    column->addSpacing(12);
    m_key = addEdit("txtKey", "LAB_GOLDEN_KEY");
    m_key->setEchoMode(QLineEdit::Password);
    column->addStretch();
}

void DialogStreamManager::showPage(int index)
{
    m_pages->setCurrentIndex(index);
    for (QPushButton* button : {m_start, m_add}) button->setVisible(index == Select);
    for (QPushButton* button : {m_confirm, m_cancel}) button->setVisible(index == Edit);
    (index == Select ? m_start : m_confirm)->setDefault(true);
}

void DialogStreamManager::showEvent(QShowEvent* event)
{
    loadProfile(settings().getCurrentStreamProfile());
    FramelessDialog::showEvent(event);
}

WidgetStreamListItem* DialogStreamManager::chosenRow() const
{
    return static_cast<WidgetStreamListItem*>(m_rows->checkedButton());
}

// Chooses the wanted server, or keeps the choice, or takes the first.
void DialogStreamManager::loadProfile(const QString& wanted)
{
    const QStringList ids = settings().getVerticalProfileList(false);
    QString chosen = wanted;
    if (!ids.contains(chosen)) chosen = chosenRow() ? chosenRow()->id() : QString();
    if (!ids.contains(chosen)) chosen = ids.value(0);

    // Deferred by the list, since a row's own button may have led here.
    m_list->clear();
    for (QAbstractButton* row : m_rows->buttons()) m_rows->removeButton(row);
    for (const QString& id : ids) {
        auto* row = new WidgetStreamListItem(id, settings().getStreamProfileInfo2(id).channel);
        auto* item = new QListWidgetItem(m_list);
        item->setSizeHint({0, ROW_HEIGHT});
        m_list->setItemWidget(item, row);
        m_rows->addButton(row);
        row->setChecked(id == chosen);
        connect(row, &WidgetStreamListItem::onEditClick, this, &DialogStreamManager::startEdit);
        connect(row, &WidgetStreamListItem::onDeleteClick, this, &DialogStreamManager::deleteProfile);
    }
    if (ids.isEmpty())
        startEdit({});
    else
        showPage(Select);
}

void DialogStreamManager::startEdit(const QString& id)
{
    m_editId = id;
    QString channel, url, key;
    m_bitRate = DEFAULT_BIT_RATE;
    if (!id.isEmpty()) settings().getStreamProfileInfo(id, channel, url, key, m_bitRate);
    m_bitRate = std::clamp(m_bitRate, MIN_BIT_RATE, MAX_BIT_RATE);
    m_channel->setText(channel);
    m_url->setText(url);
    m_key->setText(key);
    checkEnableConfirm();
    showPage(Edit);
    m_channel->setFocus();
}

void DialogStreamManager::confirmEdit()
{
    const QString id = m_editId.isEmpty() ? settings().newStreamProfileId(false) : m_editId;
    if (settings().setStreamProfileInfo(id, m_channel->text(), serverUrlIn(m_url->text()),
                                        streamKeyIn(m_key->text()), m_bitRate))
        loadProfile({});
    else
        MessageDialog::notify(this, PRODUCT_DISPLAY_NAME, uiText("LAB_STREAM_KEY_NOT_SAVED"));
}

void DialogStreamManager::cancelEdit()
{
    if (m_rows->buttons().isEmpty())
        reject();
    else
        showPage(Select);
}

void DialogStreamManager::deleteProfile(const QString& id)
{
    const auto* question = MessageDialog::ask(this, uiText("LAB_DELETE_CHANNEL"),
                                              uiText("LAB_DELETE_CHANNEL_CONTENT"), {}, uiText("LAB_DELETE"));
    connect(question, &QDialog::accepted, this, [this, id] {
        settings().removeStreamProfileKey(id);
        loadProfile(settings().getCurrentStreamProfile());
    });
}

void DialogStreamManager::startStream()
{
    if (!chosenRow()) return;
    const QString id = chosenRow()->id();
    QString channel, url, key;
    int bitRate = 0;
    settings().getStreamProfileInfo(id, channel, url, key, bitRate);
    if (!m_startStream(url, key, bitRate)) {
        MessageDialog::notify(this, PRODUCT_DISPLAY_NAME, uiText("LAB_STRING_LOSS_CONTENT"));
        return;
    }
    accept();
    settings().setCurrentStreamProfile(id);
}

void DialogStreamManager::checkEnableConfirm()
{
    const QString url = serverUrlIn(m_url->text());
    m_urlWarning->setHidden(url.isEmpty() || isRtmpUrl(url));
    m_confirm->setEnabled(!m_channel->text().isEmpty() && isRtmpUrl(url) &&
                          !streamKeyIn(m_key->text()).isEmpty());
}
