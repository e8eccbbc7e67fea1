// The pages of the login dialog. Each owns its fields and enables its button when they are filled in; the
// dialog decides what follows.
#pragma once
#include "Doldraven/UiController/Account/LoginRules.h"
#include <QWidget>

class DialogCalendar;
class QComboBox;
class QLabel;
class QLineEdit;
class QPushButton;
class QVBoxLayout;

class LoginPage : public QWidget {
    Q_OBJECT
signals:
    void leaveRequested(); // by the button for going back
    void submitted();

protected:
    LoginPage(const char* objectName, const char* titleId, bool canGoBack);
    // The button that submits the page, as does Return in the last field.
    QPushButton* addSubmitButton(const char* objectName, const QLineEdit* lastField);

    QVBoxLayout* const m_rows;
};

// Offers the accounts elsewhere, and the way by e-mail.
class LoginStartPage : public LoginPage {
    Q_OBJECT
public:
    LoginStartPage();
    // The providers depend on the service that the user's language leads to.
    void updateProviders();

signals:
    void providerChosen(const QString& requestType);
    void emailChosen();
    void declined();
};

class LoginEmailPage : public LoginPage {
    Q_OBJECT
public:
    LoginEmailPage();
    QString email() const;

private:
    QLineEdit* m_email;
};

class LoginPasswordPage : public LoginPage {
    Q_OBJECT
public:
    LoginPasswordPage();
    void begin(const QString& email);
    void retry(); // selects the password for another attempt
    QString password() const;

signals:
    void passwordForgotten();

private:
    QLabel* m_description;
    QLineEdit* m_password;
};

class NewAccountPage : public LoginPage {
    Q_OBJECT
public:
    NewAccountPage();
    void begin(const QString& email);
    LoginRules::NewAccount account() const;

private:
    QWidget* createBirthdayField();

    QLabel* m_description;
    QLineEdit* m_name;
    QLineEdit* m_birthday;
    DialogCalendar* m_calendar;
    QLineEdit* m_password;
    QComboBox* m_country;
};
