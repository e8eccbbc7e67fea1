// The dialog in which the user signs in to the cloud account: in the browser with an account elsewhere, or
// with an e-mail address, for which an account can be created on the way. There is one for each window.
//
//   DialogLoginWindow::singleton(window())->checkLoginState();     what the account button does
//
// After a sign-in the dialog closes and the account page opens.
//
// This class leads from page to page: LoginPages.h has the fields, LoginRules.h what they accept, and
// LoginRequests.h talks to the service.
#pragma once
#include "Doldraven/UiController/Account/LoginRequests.h"
#include "ui/FramelessDialog.h"
#include <QPointer>
#include <QTimer>

class LoginEmailPage;
class LoginPage;
class LoginPasswordPage;
class LoginStartPage;
class NewAccountPage;
class QLabel;
class QStackedWidget;
class WaitingCircle;

class DialogLoginWindow : public FramelessDialog {
    Q_OBJECT
public:
    static DialogLoginWindow* singleton(QWidget* window);

    // Shows the account page. If nobody has signed in since the start, this renews the last sign-in first,
    // and shows the login dialog if that fails.
    void checkLoginState();

    static bool isEmailAddrValidate(const QString& text);

protected:
    void showEvent(QShowEvent* event) override;

private:
    explicit DialogLoginWindow(QWidget* window);
    void connectPages();
    void showPage(LoginPage* page);
    void loginInBrowser(const QString& requestType);
    void onAnswer(LoginRequests::Kind kind, const CloudResult& result);
    void onWrongPassword(LoginRequests::Kind kind, const QString& codes);
    // Locks the pages while the service is asked.
    void setBusy(bool busy);

    LoginRequests m_requests;
    QStackedWidget* m_pages;
    LoginStartPage* m_start;
    LoginEmailPage* m_email;
    NewAccountPage* m_newAccount;
    LoginPasswordPage* m_password;
    QWidget* m_controls;
    WaitingCircle* m_waiting;
    QLabel* m_error;
    QTimer m_browserOpens; // keeps the buttons locked meanwhile
    QPointer<QWidget> m_lockedFocus;
    // The account button was pressed, and the user has not closed the dialog since.
    bool m_wanted = false;
};
