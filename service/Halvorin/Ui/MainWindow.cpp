#include "service/Halvorin/Ui/MainWindow.h"
#include "service/Halvorin/Core/ConfigRepository.h"
#include "service/Halvorin/Core/Identity.h"
#include "service/Halvorin/Ui/DevOptionsDialog.h"
#include "ui/Look.h"
#include "ui/MessageDialog.h"
#include "ui/widgets/BYMouseEventLabel.h"
#include "ui/widgets/QrCodeLabel.h"
#include "web/admission/Admission.h"
#include <QCheckBox>
#include <QKeyEvent>
#include <QLineEdit>
#include <QListWidget>
#include <QMenu>
#include <QPushButton>
#include <QRegularExpressionValidator>

namespace {

// So many presses on the version, each this soon after the last, open the developer options.
constexpr int secretClickCount = 7;
constexpr int secretClickIntervalMs = 500;

// Aligns the controls beside the captions, whose lengths differ in every language.
int captionWidth()
{
    QLabel caption;
    Look::setClass(&caption, "groupTitle");
    int width = 112;
    for (const char* text :
         {"DESKTOP_SERVICE_SERVER_STATUS", "DESKTOP_SERVICE_SERVER_IP", "DESKTOP_SERVICE_SERVER_PORT"}) {
        caption.setText(MainWindow::tr(text));
        width = std::max(width, caption.sizeHint().width());
    }
    return width;
}

} // namespace

MainWindow::MainWindow()
{
    setTitle(tr("DESKTOP_SERVICE_TITLE"));
    setFixedSize(480, 640);
    makeStandalone();
    buildTitleBar();
    QVBoxLayout* column = Build::column(body(), {24, 16, 24, 12}, 4);
    buildServerRows(column);
    buildPasswordRow(column);
    buildPairing(column);
    buildClients(column);

    connect(m_portField, &QLineEdit::textChanged, this, &MainWindow::updateApplyButton);
    connect(m_portField, &QLineEdit::returnPressed, m_apply, &QPushButton::click);
    connect(m_password, &QLineEdit::textChanged, this, &MainWindow::updateApplyButton);
    connect(m_passwordEnabled, &QCheckBox::toggled, this, &MainWindow::updateApplyButton);
    connect(m_apply, &QPushButton::clicked, this, &MainWindow::apply);
    setFocus();
}

void MainWindow::buildTitleBar()
{
    auto* row = static_cast<QBoxLayout*>(titleBar()->layout());
    const auto add = [&](const QString& name, const char* cssClass, const QString& toolTip) {
        QPushButton* button = addIconButton(row, name, {});
        button->setFixedSize(closeButton()->size());
        button->setToolTip(toolTip);
        button->setAccessibleName(toolTip);
        Look::setClass(button, cssClass);
        return button;
    };
    row->removeWidget(closeButton());
    m_menuButton = add("btnMenu", "companionMenu", tr("DESKTOP_SERVICE_MENU"));
    m_menuButton->hide();
    connect(m_menuButton, &QPushButton::clicked, this,
            [this] { m_menu->popup(m_menuButton->mapToGlobal(m_menuButton->rect().bottomLeft())); });
    connect(add("btnMinimum", "btnMinWindow", tr("DESKTOP_SERVICE_MINIMIZE")), &QPushButton::clicked, this,
            &QWidget::showMinimized);
    row->addWidget(closeButton());
}

QHBoxLayout* MainWindow::addCaptionedRow(QBoxLayout* column, const QString& name, const QString& caption)
{
    QHBoxLayout* row = addRow(column);
    addCaption(row, name, caption)->setMinimumSize(captionWidth(), 32);
    return row;
}

void MainWindow::buildServerRows(QBoxLayout* column)
{
    QHBoxLayout* row = addCaptionedRow(column, "labelStatusTitle", tr("DESKTOP_SERVICE_SERVER_STATUS"));
    m_status = addLabel(row, "labelStatusValue", tr("DESKTOP_SERVICE_SERVER_DISCONNECTED"), "companionError");
    row->addStretch();
    m_error = addLabel(column, "labelStatusErrorMsg", {}, "companionError");
    m_error->setWordWrap(true);
    m_error->setIndent(captionWidth() + row->spacing());
    m_error->hide();

    row = addCaptionedRow(column, "labelIPTitle", tr("DESKTOP_SERVICE_SERVER_IP"));
    m_addresses = addLabel(row, "labelIPValue");
    m_addresses->setWordWrap(true);
    m_addresses->setTextInteractionFlags(Qt::TextSelectableByMouse);
    row->setStretchFactor(m_addresses, 1);

    row = addCaptionedRow(column, "labelPortTitle", tr("DESKTOP_SERVICE_SERVER_PORT"));
    m_portField = addField(row, "edPort");
    m_portField->setFixedWidth(86);
    m_portField->setValidator(new QRegularExpressionValidator(QRegularExpression("[0-9]{0,5}"), this));
    m_apply = addPushButton(row, "btnPortChanged", tr("DESKTOP_SERVICE_SERVER_PORT_UPDATE"));
    m_apply->setEnabled(false);
    row->addStretch();
}

// The row stays hidden: phones get the password from the QR code.
void MainWindow::buildPasswordRow(QBoxLayout* column)
{
    ConfigRepository& config = ConfigRepository::instance();
    auto* widget = Build::add<QWidget>(column, "widgetPassword");
    widget->hide();
    QHBoxLayout* row =
        addCaptionedRow(Build::column(widget), "labelPasswordTitle", tr("DESKTOP_SERVICE_SERVER_PASSWORD"));
    m_passwordEnabled = Build::add<QCheckBox>(row, "chkPasswordEnabled");
    m_passwordEnabled->setChecked(config.isPasswordEnabled());
    m_password = addField(row, "edPassword", config.getAppPassword());
    m_password->setEchoMode(QLineEdit::Password);
    QPushButton* reveal = addIconButton(row, "btnShowPassword", Look::icon("ic_eyye_off"));
    QPushButton* generate = addIconButton(row, "btnGenPassword", Look::icon("ic_halvorin_refresh"));

    for (QWidget* control : std::initializer_list<QWidget*>{m_password, reveal, generate}) {
        control->setEnabled(m_passwordEnabled->isChecked());
        connect(m_passwordEnabled, &QCheckBox::toggled, control, &QWidget::setEnabled);
    }
    connect(reveal, &QPushButton::clicked, this, [this, reveal] {
        const bool concealed = m_password->echoMode() == QLineEdit::Password;
        m_password->setEchoMode(concealed ? QLineEdit::Normal : QLineEdit::Password);
        reveal->setIcon(Look::icon(concealed ? "ic_eyye_on" : "ic_eyye_off"));
    });
    connect(generate, &QPushButton::clicked, this,
            [this] { m_password->setText(Admission::randomPassword()); });
}

void MainWindow::buildPairing(QBoxLayout* column)
{
    const auto addLine = [&] {
        column->addSpacing(12);
        Build::add<QWidget>(column, "line", "line")->setFixedHeight(1);
        column->addSpacing(12);
    };
    addLine();
    QHBoxLayout* row = addRow(column, 16);
    auto* texts = new QVBoxLayout;
    texts->setSpacing(8);
    row->addLayout(texts, 1);
    addCaption(texts, "labelQRCodeTitle", tr("DESKTOP_SERVICE_SERVER_QRCODE"))->setWordWrap(true);
    addLabel(texts, "labelQRCodeTitle_2", tr("DESKTOP_SERVICE_SERVER_DESC"))->setWordWrap(true);
    texts->addStretch();
    m_qrCode = Build::add<QrCodeLabel>(row, "labelQRCode", "Hex1F1F1F");
    // Four pixels a module for the usual pairing text, three with many addresses.
    m_qrCode->setFixedSize(228, 228);
    addLine();
}

void MainWindow::buildClients(QBoxLayout* column)
{
    addCaption(column, "labelClientsTitle", tr("DESKTOP_SERVICE_CONNECTED_DEVICES"));
    column->addSpacing(4);
    m_clients = Build::add<QListWidget>(column, "listClients", "companionList");
    m_clients->setSelectionMode(QAbstractItemView::NoSelection);
    m_clients->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_clients->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Ignored);
    column->setStretchFactor(m_clients, 1);
    column->addSpacing(4);

    QHBoxLayout* row = addRow(column);
    QPushButton* devLog = addPushButton(row, "btnShowDevLog", "Dev Logs");
    devLog->setVisible(ConfigRepository::instance().isShowDevConsole());
    connect(devLog, &QPushButton::clicked, this, &MainWindow::showDevLogRequested);
    row->addStretch();
    auto* version = Build::add<BYMouseEventLabel>(row, "labelVersion", "rowInfo");
    version->setText(QString("v%1").arg(Identity::version));
    connect(version, &BYMouseEventLabel::MouseClickSignal, this, &MainWindow::onVersionPressed);
}

void MainWindow::setServerStatus(bool running, quint16 port)
{
    if (running) m_error->hide();
    m_status->setText(running ? tr("DESKTOP_SERVICE_SERVER_CONNECTED")
                              : tr("DESKTOP_SERVICE_SERVER_DISCONNECTED"));
    Look::setClass(m_status, running ? "companionOk" : "companionError");
    m_running = running;
    m_port = QString::number(port);
    m_portField->setText(m_port);
    updateApplyButton();
}

void MainWindow::setErrorMessage(const QString& message)
{
    if (message.isEmpty()) return;
    m_error->setText('(' + message + ')');
    m_error->show();
}

void MainWindow::setIpAddresses(const QStringList& addresses)
{
    m_addresses->setText(addresses.isEmpty() ? tr("DESKTOP_SERVICE_SERVER_NO_NETWORK")
                                             : addresses.join(", "));
    Look::setClass(m_addresses, addresses.isEmpty() ? "companionError" : "rowName");
}

void MainWindow::setClients(QStringList labels)
{
    labels.removeDuplicates();
    m_clients->clear();
    m_clients->addItems(labels);
}

void MainWindow::setQrPayload(const QString& payload)
{
    if (!m_qrCode->setPayload(payload)) qWarning() << "The pairing text is too long for a QR code";
}

void MainWindow::setMenu(QMenu* menu)
{
    m_menu = menu;
    m_menuButton->setVisible(menu);
}

// Unlike a dialog, the window does not close on Escape.
void MainWindow::keyPressEvent(QKeyEvent* event)
{
    if (event->key() == Qt::Key_Escape) return event->ignore();
    CompanionDialog::keyPressEvent(event);
}

void MainWindow::updateApplyButton()
{
    ConfigRepository& config = ConfigRepository::instance();
    // Without a change, the button tries the same port again.
    const bool useful = !m_running || m_portField->text() != m_port ||
                        m_passwordEnabled->isChecked() != config.isPasswordEnabled() ||
                        m_password->text() != config.getAppPassword();
    // Port 0 would mean a different port at every start, which no paired phone could find.
    m_apply->setEnabled(useful && m_portField->text().toUShort() != 0);
}

void MainWindow::apply()
{
    m_apply->setEnabled(false);
    ConfigRepository& config = ConfigRepository::instance();
    config.setServerPort(m_portField->text());
    config.setPasswordEnabled(m_passwordEnabled->isChecked());
    config.setAppPassword(m_password->text());
    emit serverPortChanged(m_portField->text().toUShort());
    if (!config.isSaved()) MessageDialog::inform(this, m_apply->text(), tr("DESKTOP_MANAGE_APPS_NOT_SAVED"));
}

void MainWindow::onVersionPressed()
{
    const bool inTime = m_lastClick.isValid() && m_lastClick.elapsed() <= secretClickIntervalMs;
    m_lastClick.start();
    m_clickCount = inTime ? m_clickCount + 1 : 1;
    qDebug() << "Someone wants to do something secret... Click count:" << m_clickCount;
    if (m_clickCount < secretClickCount) return;
    m_clickCount = 0;
    qInfo() << "Hidden trigger activated: Opening Developer Options dialog.";
    DevOptionsDialog(this).exec();
}
