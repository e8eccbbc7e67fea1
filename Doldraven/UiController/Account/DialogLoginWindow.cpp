#include "Doldraven/UiController/Account/DialogLoginWindow.h"

#include "Doldraven/UiController/Account/DialogUserInfo.h"
#include "Doldraven/UiController/Account/LoginPages.h"
#include "Doldraven/Util/Cloud/UserAccountController.h"
#include "ui/AutoLogger.h"
#include "ui/Build.h"
#include "ui/Desktop.h"
#include "ui/widgets/WaitingCircle.h"
#include <QStackedWidget>

namespace {

constexpr std::chrono::seconds BROWSER_START(1);
constexpr std::chrono::milliseconds SHORT_WAIT(300);

template <class Page>
Page* addPage(QStackedWidget* pages)
{
    auto* page = new Page;
    pages->addWidget(page);
    return page;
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
    m_start = addPage<LoginStartPage>(m_pages);
    m_email = addPage<LoginEmailPage>(m_pages);
    m_newAccount = addPage<NewAccountPage>(m_pages);
    m_password = addPage<LoginPasswordPage>(m_pages);
    m_error = Build::addPlainText(column, "labError", "errorLabel");
    m_error->setMinimumHeight(32);

    auto* picture = Build::add<QLabel>(halves, "vWRight", "Hex1F1F1F");
    picture->setAlignment(Qt::AlignCenter);
    picture->setPixmap(Look::icon("img_login").pixmap(160, 160));
    m_waiting = new WaitingCircle(picture);
    m_waiting->move(128, 340);

    connectPages();
    connect(&m_requests, &LoginRequests::answered, this, &DialogLoginWindow::onAnswer);
    m_browserOpens.setSingleShot(true);
    m_browserOpens.callOnTimeout(this, [this] { setBusy(false); });
    connect(this, &QDialog::rejected, this, [this] { m_wanted = false; });
    setBusy(false);
}

void DialogLoginWindow::connectPages()
{
    connect(m_start, &LoginStartPage::providerChosen, this, &DialogLoginWindow::loginInBrowser);
    connect(m_start, &LoginStartPage::emailChosen, this, [this] { showPage(m_email); });
    connect(m_start, &LoginStartPage::declined, this, &QDialog::reject);

    connect(m_email, &LoginPage::leaveRequested, this, [this] { showPage(m_start); });
    connect(m_email, &LoginPage::submitted, this, [this] {
        setBusy(true);
        m_requests.checkEmail(m_email->email());
    });

    for (const LoginPage* page : std::initializer_list<LoginPage*>{m_newAccount, m_password})
        connect(page, &LoginPage::leaveRequested, this, [this] { showPage(m_email); });
    connect(m_newAccount, &LoginPage::submitted, this, [this] {
        setBusy(true);
        m_requests.createAccount(m_email->email(), m_newAccount->account());
    });
    connect(m_password, &LoginPage::submitted, this, [this] {
        setBusy(true);
        m_requests.login(m_email->email(), m_password->password());
    });
    connect(m_password, &LoginPasswordPage::passwordForgotten, this, [this] {
        if (!Desktop::openAddress(CorvellCloud::webPage("/forget-password")))
            m_error->setText(uiText("LAB_CLOUD_NOT_SET_UP"));
    });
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
    if (m_controls->isEnabled()) { // otherwise the button was pressed twice
        setBusy(true);
        m_requests.renew();
    }
    // The dialog shows that a slow service is being waited for.
    QTimer::singleShot(SHORT_WAIT, this, [this] {
        if (m_wanted && !m_controls->isEnabled()) open();
    });
}

bool DialogLoginWindow::isEmailAddrValidate(const QString& text)
{
    return LoginRules::isEmailAddress(text);
}

void DialogLoginWindow::showEvent(QShowEvent* event)
{
    m_start->updateProviders();
    showPage(m_start);
    FramelessDialog::showEvent(event);
}

void DialogLoginWindow::showPage(LoginPage* page)
{
    m_error->clear();
    m_pages->setCurrentWidget(page);
    // On the first page, no button has been chosen yet.
    page == m_start ? m_controls->setFocus() : page->setFocus();
}

void DialogLoginWindow::loginInBrowser(const QString& requestType)
{
    setBusy(true);
    m_browserOpens.start(BROWSER_START);
    m_requests.loginInBrowser(requestType);
}

void DialogLoginWindow::onAnswer(LoginRequests::Kind kind, const CloudResult& result)
{
    setBusy(false);
    const bool wanted = isVisible() || (kind == LoginRequests::Renew && m_wanted);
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
        onWrongPassword(kind, codes);
        break;
    case CloudResult::NoSuchAccount:
        m_newAccount->begin(m_email->email());
        showPage(m_newAccount);
        break;
    case CloudResult::AccountCreationFailed:
        m_error->setText(uiText("LAB_CREATE_ACCOUNT_FAILED") + codes);
        break;
    default:
        m_error->setText(CorvellCloud::describe(result));
    }
}

void DialogLoginWindow::onWrongPassword(LoginRequests::Kind kind, const QString& codes)
{
    switch (kind) {
    case LoginRequests::CheckEmail: // so there is an account
        m_password->begin(m_email->email());
        showPage(m_password);
        break;
    case LoginRequests::Login:
        m_error->setText(uiText("LAB_PASSWORD_INCORRECTLY") + codes);
        m_password->retry();
        break;
    case LoginRequests::Renew: // the user signs in anew
        break;
    default:
        m_error->setText(uiText("LAB_LOGIN_FAILED") + codes);
    }
}

void DialogLoginWindow::setBusy(bool busy)
{
    m_browserOpens.stop();
    if (busy) m_error->clear();
    // A field that is locked loses the keyboard, and gets it back.
    if (busy && m_controls->isEnabled()) m_lockedFocus = m_controls->focusWidget();
    m_controls->setEnabled(!busy);
    m_waiting->setVisible(busy);
    if (busy) return;
    if (m_lockedFocus && m_lockedFocus->isVisible()) m_lockedFocus->setFocus();
    m_lockedFocus.clear();
}
