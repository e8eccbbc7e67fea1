#include "Doldraven/UiController/Account/LoginPages.h"
#include "Doldraven/UiController/Account/DialogCalendar.h"
#include "Doldraven/Util/Cloud/CorvellCloud.h"
#include "ui/Build.h"
#include "ui/widgets/BYCombobox.h"
#include <QLineEdit>
#include <QLocale>

namespace {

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
    field->setMaxLength(LoginRules::longestPassword);
    return field;
}

QPushButton* addLoginButton(QBoxLayout* layout, const char* objectName, const char* textId, const char* icon)
{
    QPushButton* button = Build::addButton(layout, objectName, textId, "loginWith");
    button->setIcon(Look::icon(icon));
    return button;
}

} // namespace

LoginPage::LoginPage(const char* objectName, const char* titleId, bool canGoBack)
    : m_rows(Build::column(this, {}, 12))
{
    setObjectName(objectName);
    QBoxLayout* head = Build::row(Build::add<QWidget>(m_rows, {}), {}, 8);
    if (canGoBack) {
        QPushButton* button = Build::iconButton("btnBack", "iconBack", "LAB_BACK");
        head->addWidget(button);
        connect(button, &QPushButton::clicked, this, &LoginPage::leaveRequested);
    }
    QLabel* title = Build::addPlainText(head, "labTitle", "pageTitle");
    Texts::bind(title, titleId);
    head->setStretchFactor(title, 1);
}

QPushButton* LoginPage::addSubmitButton(const char* objectName, const QLineEdit* lastField)
{
    m_rows->addStretch();
    QPushButton* button = Build::addButton(m_rows, objectName, "LAB_CONTINUE", "redBtn");
    button->setEnabled(false);
    connect(button, &QPushButton::clicked, this, &LoginPage::submitted);
    connect(lastField, &QLineEdit::returnPressed, button, &QPushButton::click);
    return button;
}

LoginStartPage::LoginStartPage() : LoginPage("pageFirst", "LAB_LOG_IN_CONTENT", false)
{
    Texts::bind(Build::addPlainText(m_rows, "labReason", "pageDescription"), "LAB_EMAIL_SERVICE_CONTENT");
    m_rows->addSpacing(12);
    for (const auto& provider : PROVIDERS)
        connect(addLoginButton(m_rows, provider.objectName, provider.textId, provider.icon),
                &QPushButton::clicked, this, [&] { emit providerChosen(provider.requestType); });
    connect(addLoginButton(m_rows, "btnEmail", "LAB_CONTINUE_EMAIL", "ic_mail"), &QPushButton::clicked, this,
            &LoginStartPage::emailChosen);
    m_rows->addStretch();
    connect(Build::addButton(m_rows, "btnCancel", "LAB_NEXT_TIME"), &QPushButton::clicked, this,
            &LoginStartPage::declined);
}

void LoginStartPage::updateProviders()
{
    const bool global = CorvellCloud::getIsCurrentSetToGlobalServer();
    for (const auto& provider : PROVIDERS)
        findChild<QWidget*>(provider.objectName)->setVisible(provider.global == global);
}

LoginEmailPage::LoginEmailPage() : LoginPage("pageAccountLogin", "LAB_LOG_IN_CONTENT", true)
{
    Texts::bind(Build::addPlainText(m_rows, "lab_Account_Des", "pageDescription"),
                "LAB_CREATING_ACCOUNT_CONTANT");
    m_email = addField(m_rows, "lineEditAccount", "LAB_EMAIL");
    QPushButton* next = addSubmitButton("btnContinue01", m_email);
    connect(m_email, &QLineEdit::textChanged, next,
            [next](const QString& text) { next->setEnabled(LoginRules::isEmailAddress(text.trimmed())); });
    setFocusProxy(m_email);
}

QString LoginEmailPage::email() const
{
    return m_email->text().trimmed();
}

LoginPasswordPage::LoginPasswordPage() : LoginPage("pageAccountLogin2", "LAB_LOGIN_ACCOUNT", true)
{
    m_description = Build::addPlainText(m_rows, "lab_Login_Des", "pageDescription");
    m_password = addPasswordField(m_rows, "line_Login_Password");
    connect(Build::addButton(m_rows, "btnForgetPw", "LAB_FORGOT_PASSWORD", "linkButton"),
            &QPushButton::clicked, this, &LoginPasswordPage::passwordForgotten);
    QPushButton* login = addSubmitButton("btnContinue", m_password);
    connect(m_password, &QLineEdit::textChanged, login,
            [login](const QString& text) { login->setEnabled(LoginRules::isPassword(text)); });
    setFocusProxy(m_password);
}

void LoginPasswordPage::begin(const QString& email)
{
    m_password->clear();
    m_description->setText(uiText("LAB_LOGIN_ACCOUNT_MAIL").replace("{0}", email));
}

void LoginPasswordPage::retry()
{
    m_password->setFocus();
    m_password->selectAll();
}

QString LoginPasswordPage::password() const
{
    return m_password->text();
}

NewAccountPage::NewAccountPage() : LoginPage("pageCreateAcount", "LAB_CREATE_ACCOUNT", true)
{
    m_description = Build::addPlainText(m_rows, "lab_Create_Des", "pageDescription");
    m_name = addField(m_rows, "lineEditName", "LAB_NAME", true);
    m_name->setMaxLength(LoginRules::longestName);
    Build::addField(m_rows, "LAB_BIRTHDAYS", createBirthdayField());
    m_password = addPasswordField(m_rows, "lineEditPassword", true);
    Texts::onLanguageChange(m_password,
                            [this] { m_password->setPlaceholderText(uiText("LAB_PASSWORD_LENGTH")); });

    m_country = new BYCombobox;
    m_country->setObjectName("cbbCountry");
    markRequired(Build::addField(m_rows, "LAB_COUNTRY_REGION", m_country));
    const QMap<QString, QString>& countries = CorvellCloud::getInstance()->m_mapCountry;
    for (const QString& code : countries.keys()) m_country->addItem(countries[code], code);
    m_country->model()->sort(0);
    const QString home = QLocale::territoryToCode(QLocale::system().territory()).toLower();
    m_country->setCurrentIndex(std::max(0, m_country->findData(home)));

    QPushButton* create = addSubmitButton("btnCreateAccount", m_password);
    for (const QLineEdit* field : {m_name, m_password})
        connect(field, &QLineEdit::textChanged, create,
                [this, create] { create->setEnabled(LoginRules::isComplete(account())); });
    setFocusProxy(m_name);
}

QWidget* NewAccountPage::createBirthdayField()
{
    auto* field = new QWidget;
    QBoxLayout* row = Build::row(field, {}, 4);
    m_birthday = Build::add<QLineEdit>(row, "lineEdit_BirthDay");
    m_birthday->setReadOnly(true);
    m_birthday->setFixedHeight(Build::controlHeight);
    m_birthday->setFocusPolicy(Qt::NoFocus);
    QPushButton* choose = Build::iconButton("btnCalendar", "iconCalendar", "LAB_CHOOSE_BIRTHDAY");
    QPushButton* clear = Build::iconButton("btnDeleteBirthDay", "iconClearDate", "LAB_CLEAR_BIRTHDAY");
    clear->setEnabled(false);
    row->addWidget(choose);
    row->addWidget(clear);

    m_calendar = new DialogCalendar(this);
    connect(m_calendar, &DialogCalendar::selectDateChanged, this, [this](QDate date) {
        m_birthday->setText(QLocale::system().toString(date, QLocale::ShortFormat));
    });
    connect(choose, &QPushButton::clicked, this, [this] {
        m_calendar->move(m_birthday->mapToGlobal(QPoint(0, m_birthday->height())));
        m_calendar->show();
    });
    connect(clear, &QPushButton::clicked, this, [this] {
        m_calendar->resetSelectedDate();
        m_birthday->clear();
    });
    connect(m_birthday, &QLineEdit::textChanged, clear,
            [clear](const QString& text) { clear->setEnabled(!text.isEmpty()); });
    return field;
}

void NewAccountPage::begin(const QString& email)
{
    m_name->clear();
    m_password->clear();
    m_description->setText(uiText("LAB_CREATE_ACCOUNT_MAIL").replace("{0}", email));
}

LoginRules::NewAccount NewAccountPage::account() const
{
    return {.name = m_name->text(),
            .password = m_password->text(),
            .country = m_country->currentData().toString(),
            .birthday = m_birthday->text().isEmpty() ? QDate() : m_calendar->getSelectedDate()};
}
