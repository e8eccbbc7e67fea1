#include "Doldraven/UiController/Account/DialogLoginWindow.h"

#include "Doldraven/UiController/Account/DialogCalendar.h"
#include "Doldraven/UiController/Account/DialogUserInfo.h"
#include "Doldraven/Util/Cloud/CorvellCloud.h"
#include "Doldraven/Util/Cloud/UserAccountController.h"
#include "Doldraven/Util/EmailAddress.h"
#include "ui/AutoLogger.h"
#include "ui/Build.h"
#include "ui/Desktop.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include "ui/widgets/BYCombobox.h"
#include "ui/widgets/WaitingCircle.h"
#include <QLineEdit>
#include <QLocale>
#include <QPushButton>
#include <QRegularExpression>
#include <QStackedWidget>
#include <QUuid>

namespace {

constexpr std::chrono::seconds BROWSER_START(1);
constexpr std::chrono::milliseconds SHORT_WAIT(300);
constexpr int MIN_PASSWORD = 6;
constexpr int MAX_PASSWORD = 20;

// The other accounts with which one can sign in.
constexpr struct {
    const char* objectName;
    const char* textId;
    const char* icon;
    const char* requestType;
    bool global; // offered by the global service, otherwise by the one for China
} PROVIDERS[] = {
    {"btnGoogleGlobal", "LAB_CONTINUE_GOOGLE", "ic_google", "qvx_google_login", true},
    {"btnFacekbookGlobal", "LAB_CONTINUE_FACEBOOK", "ic_facebook", "qvx_facebook_login", true},
    {"btnTicktokGlobal", "LAB_CONTINUE_TIKTOK_WORLDWIDE", "ic_tiktok", "qvx_tiktok_login", true},
    {"btnLineGlobal", "LAB_CONTINUE_WITH LINE", "ic_line", "qvx_line_login", true},
    {"btnWeChatChina", "LAB_CONTINUE_WECHAT", "ic_wechat", "qvx_weixin_login", false},
};

// Puts a star behind the caption of a field that must be filled in.
void markRequired(QLabel* caption)
{
    Texts::onLanguageChange(caption, [caption] {
        caption->setText(
            QStringLiteral("%1 <font color='%2'>*</font>").arg(caption->text(), Look::color("alarm").name()));
    });
}

QLineEdit* addField(QBoxLayout* layout, const char* objectName, const char* captionId, bool marked = false)
{
    auto* field = new QLineEdit;
    field->setObjectName(objectName);
    QLabel* caption = Build::addField(layout, captionId, field);
    if (marked) markRequired(caption);
    return field;
}

QLineEdit* addPasswordField(QBoxLayout* layout, const char* objectName, bool marked = false)
{
    QLineEdit* field = addField(layout, objectName, "LAB_PASSWORD", marked);
    field->setEchoMode(QLineEdit::Password);
    field->setMaxLength(MAX_PASSWORD);
    return field;
}

} // namespace

DialogLoginWindow* DialogLoginWindow::singleton(QWidget* window)
{
    auto* dialog = window->findChild<DialogLoginWindow*>({}, Qt::FindDirectChildrenOnly);
    return dialog ? dialog : new DialogLoginWindow(window);
}

DialogLoginWindow::DialogLoginWindow(QWidget* window) : FramelessDialog(window)
{
    setObjectName("DialogLoginWindow");
    setTitleId("LAB_LOGIN_ACCOUNT");
    setFixedSize(622, 562);

    QBoxLayout* halves = Build::row(body());
    m_controls = Build::add<QWidget>(halves, "vWLeft");
    m_controls->setFixedWidth(342);
    QBoxLayout* column = Build::column(m_controls, {24, 24, 24, 8}, 8);
    m_pages = Build::add<QStackedWidget>(column, "stacked_Login");
    createFirstPage();
    createEmailPage();
    createAccountPage();
    createPasswordPage();
    m_error = Build::addPlainText(column, "labError", "errorLabel");
    m_error->setMinimumHeight(32);

    auto* picture = Build::add<QLabel>(halves, "vWRight", "Hex1F1F1F");
    picture->setAlignment(Qt::AlignCenter);
    picture->setPixmap(Look::icon("img_login").pixmap(160, 160));
    m_waiting = new WaitingCircle(picture);
    m_waiting->move(128, 340);

    m_calendar = new DialogCalendar(this);
    connect(m_calendar, &DialogCalendar::selectDateChanged, this, [this](QDate date) {
        m_birthday->setText(QLocale::system().toString(date, QLocale::ShortFormat));
    });
    for (const QLineEdit* field : findChildren<QLineEdit*>())
        connect(field, &QLineEdit::textChanged, this, &DialogLoginWindow::updateButtons);
    m_browserOpens.setSingleShot(true);
    m_browserOpens.callOnTimeout(this, [this] { setBusy(false); });
    connect(this, &QDialog::rejected, this, [this] { m_wanted = false; });
    updateButtons();
    setBusy(false);
}

QVBoxLayout* DialogLoginWindow::addPage(const char* objectName, const char* titleId, Page back)
{
    auto* page = new QWidget;
    page->setObjectName(objectName);
    m_pages->addWidget(page);
    QVBoxLayout* rows = Build::column(page, {}, 12);
    QBoxLayout* head = Build::row(Build::add<QWidget>(rows, {}), {}, 8);
    if (m_pages->count() - 1 != First) {
        QPushButton* button = Build::iconButton("btnBack", "iconBack", "LAB_BACK");
        head->addWidget(button);
        connect(button, &QPushButton::clicked, this, [this, back] { showPage(back); });
    }
    QLabel* title = Build::addPlainText(head, "labTitle", "pageTitle");
    Texts::bind(title, titleId);
    head->setStretchFactor(title, 1);
    return rows;
}

void DialogLoginWindow::createFirstPage()
{
    QVBoxLayout* rows = addPage("pageFirst", "LAB_LOG_IN_CONTENT");
    Texts::bind(Build::addPlainText(rows, "labReason", "pageDescription"), "LAB_EMAIL_SERVICE_CONTENT");
    rows->addSpacing(12);
    for (const auto& provider : PROVIDERS) {
        QPushButton* button = Build::addButton(rows, provider.objectName, provider.textId, "loginWith");
        button->setIcon(Look::icon(provider.icon));
        connect(button, &QPushButton::clicked, this, [&] { loginInBrowser(provider.requestType); });
    }
    QPushButton* email = Build::addButton(rows, "btnEmail", "LAB_CONTINUE_EMAIL", "loginWith");
    email->setIcon(Look::icon("ic_mail"));
    connect(email, &QPushButton::clicked, this, [this] { showPage(Email); });
    rows->addStretch();
    connect(Build::addButton(rows, "btnCancel", "LAB_NEXT_TIME"), &QPushButton::clicked, this,
            &QDialog::reject);
}

void DialogLoginWindow::createEmailPage()
{
    QVBoxLayout* rows = addPage("pageAccountLogin", "LAB_LOG_IN_CONTENT");
    Texts::bind(Build::addPlainText(rows, "lab_Account_Des", "pageDescription"),
                "LAB_CREATING_ACCOUNT_CONTANT");
    m_email = addField(rows, "lineEditAccount", "LAB_EMAIL");
    rows->addStretch();
    const QPushButton* next = Build::addButton(rows, "btnContinue01", "LAB_CONTINUE", "redBtn");
    connect(next, &QPushButton::clicked, this, [this] { send(Request::CheckEmail); });
    connect(m_email, &QLineEdit::returnPressed, next, &QPushButton::click);
}

void DialogLoginWindow::createAccountPage()
{
    QVBoxLayout* rows = addPage("pageCreateAcount", "LAB_CREATE_ACCOUNT", Email);
    Build::addPlainText(rows, "lab_Create_Des", "pageDescription");
    m_name = addField(rows, "lineEditName", "LAB_NAME", true);
    m_name->setMaxLength(50);
    Build::addField(rows, "LAB_BIRTHDAYS", createBirthdayField());
    m_newPassword = addPasswordField(rows, "lineEditPassword", true);
    Texts::onLanguageChange(m_newPassword,
                            [this] { m_newPassword->setPlaceholderText(uiText("LAB_PASSWORD_LENGTH")); });

    m_country = new BYCombobox;
    m_country->setObjectName("cbbCountry");
    markRequired(Build::addField(rows, "LAB_COUNTRY_REGION", m_country));
    const QMap<QString, QString>& countries = CorvellCloud::getInstance()->m_mapCountry;
    for (const QString& code : countries.keys()) m_country->addItem(countries[code], code);
    m_country->model()->sort(0);
    const QString home = QLocale::territoryToCode(QLocale::system().territory()).toLower();
    m_country->setCurrentIndex(std::max(0, m_country->findData(home)));

    rows->addStretch();
    const QPushButton* create = Build::addButton(rows, "btnCreateAccount", "LAB_CONTINUE", "redBtn");
    connect(create, &QPushButton::clicked, this, [this] { send(Request::CreateAccount); });
    connect(m_newPassword, &QLineEdit::returnPressed, create, &QPushButton::click);
}

QWidget* DialogLoginWindow::createBirthdayField()
{
    auto* field = new QWidget;
    QBoxLayout* row = Build::row(field, {}, 4);
    m_birthday = Build::add<QLineEdit>(row, "lineEdit_BirthDay");
    m_birthday->setReadOnly(true);
    m_birthday->setFixedHeight(Build::controlHeight);
    m_birthday->setFocusPolicy(Qt::NoFocus);
    QPushButton* calendar = Build::iconButton("btnCalendar", "iconCalendar", "LAB_CHOOSE_BIRTHDAY");
    QPushButton* clear = Build::iconButton("btnDeleteBirthDay", "iconClearDate", "LAB_CLEAR_BIRTHDAY");
    row->addWidget(calendar);
    row->addWidget(clear);
    connect(calendar, &QPushButton::clicked, this, [this] {
        m_calendar->move(m_birthday->mapToGlobal(QPoint(0, m_birthday->height())));
        m_calendar->show();
    });
    connect(clear, &QPushButton::clicked, this, [this] {
        m_calendar->resetSelectedDate();
        m_birthday->clear();
    });
    return field;
}

void DialogLoginWindow::createPasswordPage()
{
    QVBoxLayout* rows = addPage("pageAccountLogin2", "LAB_LOGIN_ACCOUNT", Email);
    Build::addPlainText(rows, "lab_Login_Des", "pageDescription");
    m_password = addPasswordField(rows, "line_Login_Password");
    const QPushButton* forgotten = Build::addButton(rows, "btnForgetPw", "LAB_FORGOT_PASSWORD", "linkButton");
    connect(forgotten, &QPushButton::clicked, this, [this] {
        if (!Desktop::openAddress(CorvellCloud::webPage("/forget-password")))
            m_error->setText(uiText("LAB_CLOUD_NOT_SET_UP"));
    });
    rows->addStretch();
    const QPushButton* login = Build::addButton(rows, "btnContinue", "LAB_CONTINUE", "redBtn");
    connect(login, &QPushButton::clicked, this, [this] { send(Request::Login); });
    connect(m_password, &QLineEdit::returnPressed, login, &QPushButton::click);
}

void DialogLoginWindow::checkLoginState()
{
    const AutoLogger trace("DialogLoginWindow::checkLoginState()");
    const auto* account = UserAccountController::getInstance();
    if (account->getLoginState()) return DialogUserInfo::singleton(parentWidget())->open();
    QString access, refresh;
    account->getTokens(access, refresh);
    if (access.isEmpty() || refresh.isEmpty()) return open();

    m_wanted = true;
    if (m_controls->isEnabled()) send(Request::Renew); // otherwise the button was pressed twice
    // The dialog shows that a slow service is being waited for.
    QTimer::singleShot(SHORT_WAIT, this, [this] {
        if (m_wanted && !m_controls->isEnabled()) open();
    });
}

bool DialogLoginWindow::isEmailAddrValidate(const QString& text)
{
    static const QRegularExpression address("^" + EMAIL_ADDRESS + "$",
                                            QRegularExpression::CaseInsensitiveOption);
    return address.match(text).hasMatch();
}

void DialogLoginWindow::showEvent(QShowEvent* event)
{
    const bool global = CorvellCloud::getIsCurrentSetToGlobalServer();
    for (const auto& provider : PROVIDERS)
        findChild<QWidget*>(provider.objectName)->setVisible(provider.global == global);
    showPage(First);
    FramelessDialog::showEvent(event);
}

void DialogLoginWindow::showPage(Page page)
{
    m_error->clear();
    m_pages->setCurrentIndex(page);
    if (page == First) m_controls->setFocus(); // no button has been chosen yet
    if (page == Email) m_email->setFocus();
    if (page == Create) m_name->setFocus();
    if (page == Password) m_password->setFocus();
}

void DialogLoginWindow::updateButtons()
{
    const auto enable = [this](const char* name, bool enabled) {
        findChild<QWidget*>(name)->setEnabled(enabled);
    };
    enable("btnContinue01", isEmailAddrValidate(m_email->text()));
    enable("btnContinue", m_password->text().size() >= MIN_PASSWORD);
    enable("btnCreateAccount", !m_name->text().isEmpty() && m_newPassword->text().size() >= MIN_PASSWORD);
    enable("btnDeleteBirthDay", !m_birthday->text().isEmpty());
}

void DialogLoginWindow::send(Request request)
{
    m_error->clear();
    setBusy(true);
    auto* cloud = CorvellCloud::getInstance();
    const CorvellCloud::Callback done{
        this, [this, request](const CloudResult& result) { onResult(request, result); }};
    switch (request) {
    case Request::Renew: {
        QString access, refresh;
        UserAccountController::getInstance()->getTokens(access, refresh);
        return cloud->loginQuorvaneByToken(access, refresh, done);
    }
    case Request::CheckEmail:
        // The service can only be asked by signing in. Nobody has this password.
        return cloud->loginQuorvaneByPassword(
            m_email->text(), QUuid::createUuid().toString(QUuid::Id128).left(MAX_PASSWORD), done);
    case Request::Login:
        return cloud->loginQuorvaneByPassword(m_email->text(), m_password->text(), done);
    case Request::CreateAccount: {
        const QString birthday =
            m_birthday->text().isEmpty() ? QString() : m_calendar->getSelectedDate().toString("yyyy-MM-dd");
        return cloud->createQuorvaneAccount(m_email->text(), m_newPassword->text(), m_name->text(),
                                            m_country->currentData().toString(), birthday, done);
    }
    case Request::Browser:
        break;
    }
}

void DialogLoginWindow::loginInBrowser(const QString& requestType)
{
    m_error->clear();
    setBusy(true);
    m_browserOpens.start(BROWSER_START);
    CorvellCloud::getInstance()->loginThirdParty(
        QUuid::createUuid().toString(QUuid::WithoutBraces), requestType,
        {this, [this](const CloudResult& result) { onResult(Request::Browser, result); }});
}

void DialogLoginWindow::onResult(Request request, const CloudResult& result)
{
    // Another sign-in has taken its place.
    if (result.code == CloudResult::SessionEnded || result.code == CloudResult::SignedOut) return;
    setBusy(false);
    const bool wanted = isVisible() || (request == Request::Renew && m_wanted);
    if (result.code == CloudResult::SignedIn) {
        accept();
        if (wanted) DialogUserInfo::singleton(parentWidget())->open();
        return;
    }
    if (!wanted) return;
    if (!isVisible()) open();

    const QString codes = QStringLiteral(" (%1-%2)").arg(result.code).arg(result.error);
    switch (result.code) {
    case CloudResult::WrongPassword:
        if (request == Request::CheckEmail) {
            m_password->clear();
            findChild<QLabel*>("lab_Login_Des")
                ->setText(uiText("LAB_LOGIN_ACCOUNT_MAIL").replace("{0}", m_email->text()));
            showPage(Password);
        } else if (request != Request::Renew) {
            const bool typed = request == Request::Login;
            m_error->setText(uiText(typed ? "LAB_PASSWORD_INCORRECTLY" : "LAB_LOGIN_FAILED") + codes);
            if (!typed) break;
            m_password->setFocus();
            m_password->selectAll();
        }
        break;
    case CloudResult::NoSuchAccount:
        m_name->clear();
        m_newPassword->clear();
        findChild<QLabel*>("lab_Create_Des")
            ->setText(uiText("LAB_CREATE_ACCOUNT_MAIL").replace("{0}", m_email->text()));
        showPage(Create);
        break;
    case CloudResult::AccountCreationFailed:
        m_error->setText(uiText("LAB_CREATE_ACCOUNT_FAILED") + codes);
        break;
    default:
        m_error->setText(CorvellCloud::describe(result));
    }
}

void DialogLoginWindow::setBusy(bool busy)
{
    m_browserOpens.stop();
    // A field that is locked loses the keyboard, and gets it back.
    if (busy && m_controls->isEnabled()) m_lockedFocus = m_controls->focusWidget();
    m_controls->setEnabled(!busy);
    m_waiting->setVisible(busy);
    if (busy) return;
    if (m_lockedFocus && m_lockedFocus->isVisible()) m_lockedFocus->setFocus();
    m_lockedFocus.clear();
}
