// The dialog in which the user signs in to the cloud account: in the browser with an account elsewhere, or
// with an e-mail address, for which an account can be created on the way. There is one for each window.
//
//   DialogLoginWindow::singleton(window())->checkLoginState();     what the account button does
//
// After a sign-in the dialog closes and the account page opens.
#pragma once
#include "ui/FramelessDialog.h"
#include <QPointer>
#include <QTimer>

class DialogCalendar;
class QComboBox;
class QLabel;
class QLineEdit;
class QStackedWidget;
class QVBoxLayout;
class WaitingCircle;
struct CloudResult;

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
    enum Page { First, Email, Create, Password };
    enum class Request { Renew, Browser, CheckEmail, Login, CreateAccount };

    explicit DialogLoginWindow(QWidget* window);
    QVBoxLayout* addPage(const char* objectName, const char* titleId, Page back = First);
    void createFirstPage();
    void createEmailPage();
    void createAccountPage();
    void createPasswordPage();
    QWidget* createBirthdayField();

    void showPage(Page page);
    void updateButtons();
    void send(Request request);
    void loginInBrowser(const QString& requestType);
    void onResult(Request request, const CloudResult& result);
    void setBusy(bool busy);

    QStackedWidget* m_pages;
    QWidget* m_controls;
    WaitingCircle* m_waiting;
    QLabel* m_error;
    QLineEdit* m_email;
    QLineEdit* m_name;
    QLineEdit* m_birthday;
    QLineEdit* m_newPassword;
    QLineEdit* m_password;
    QComboBox* m_country;
    DialogCalendar* m_calendar;
    QTimer m_browserOpens; // keeps the buttons locked meanwhile
    QPointer<QWidget> m_lockedFocus;
    // The account button was pressed, and the user has not closed the dialog since.
    bool m_wanted = false;
};
