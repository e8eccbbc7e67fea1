#include "Doldraven/UiController/Account/DialogUserInfo.h"

#include "Doldraven/Util/Cloud/CorvellCloud.h"
#include "Doldraven/Util/Cloud/UserAccountController.h"
#include "ui/AutoLogger.h"
#include "ui/Build.h"
#include "ui/Desktop.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include <QDate>
#include <QLocale>
#include <QPushButton>
#include <QRadioButton>

namespace {

constexpr char PROFILE_PAGE[] = "/my-profile/";

// A caption above a value. Returns the value.
QLabel* addValue(QBoxLayout* layout, const char* groupName, const char* captionId, const char* valueName)
{
    QBoxLayout* rows = Build::column(Build::add<QWidget>(layout, groupName), {}, 8);
    Texts::bind(Build::add<QLabel>(rows, {}, "fieldName"), captionId);
    auto* value = Build::add<QLabel>(rows, valueName);
    value->setTextFormat(Qt::PlainText);
    value->setTextInteractionFlags(Qt::TextSelectableByMouse);
    return value;
}

QBoxLayout* addBox(QBoxLayout* layout, const char* objectName)
{
    return Build::column(Build::add<QFrame>(layout, objectName, "accountBox"), {16, 16, 16, 16}, 16);
}

} // namespace

DialogUserInfo* DialogUserInfo::singleton(QWidget* window)
{
    auto* page = window->findChild<DialogUserInfo*>({}, Qt::FindDirectChildrenOnly);
    return page ? page : new DialogUserInfo(window);
}

DialogUserInfo::DialogUserInfo(QWidget* window) : FramelessDialog(window)
{
    const AutoLogger trace("DialogUserInfo::DialogUserInfo");
    setObjectName("DialogUserInfo");
    setTitleId("LAB_MY_ACCOUNT");
    setFixedSize(646, 562);
    QBoxLayout* columns = Build::row(body());
    columns->addWidget(createNavigation());
    columns->addWidget(createProfile(), 1);
}

QWidget* DialogUserInfo::createNavigation()
{
    auto* navigation = new QWidget;
    navigation->setFixedWidth(220);
    Look::setClass(navigation, "Hex1F1F1F");
    QBoxLayout* column = Build::column(navigation, {4, 8, 4, 8});
    auto* profile = Build::add<QRadioButton>(column, "rbtn_0_UserInfo", "noIndicatorRadio");
    profile->setMinimumHeight(44);
    profile->setChecked(true);
    Texts::bind(profile, "LAB_ACCOUNT_PAGE");
    column->addStretch();
    auto* signOut = Build::add<QPushButton>(column, "rbtn_2_Logout", "navigationButton");
    signOut->setMinimumHeight(44);
    signOut->setAutoDefault(false);
    Texts::bind(signOut, "LAB_LOGOUT");
    connect(signOut, &QPushButton::clicked, this, [this] {
        logout();
        reject();
    });
    return navigation;
}

QWidget* DialogUserInfo::createProfile()
{
    auto* page = new QWidget;
    page->setObjectName("tabUserInfo");
    QBoxLayout* rows = Build::column(page, {24, 24, 24, 16}, 16);
    Texts::bind(Build::add<QLabel>(rows, {}, "pageTitle"), "LAB_ACCOUNT_PAGE");

    QBoxLayout* name =
        Build::row(Build::add<QFrame>(rows, "vInfoContainer", "accountBox"), {16, 16, 8, 16}, 8);
    addValue(name, "vNameContainer", "LAB_NAME", "lab_userName");
    name->addStretch();
    QPushButton* edit = Build::iconButton("btnEdit", "btn_Edit", "LAB_EDIT_ACCOUNT");
    name->addWidget(edit);
    connect(edit, &QPushButton::clicked, this,
            [] { Desktop::openAddress(CorvellCloud::webPage(PROFILE_PAGE)); });

    QBoxLayout* details = addBox(rows, "widget_2");
    addValue(details, "vEmailContainer", "LAB_EMAIL", "lab_email");
    addValue(details, "vBirthDayContainer", "LAB_BIRTHDAYS", "lab_birthDay");
    addValue(details, "vCountryContainer", "LAB_COUNTRY_REGION", "lab_country");
    rows->addStretch();

    auto* close = Build::add<QPushButton>(rows, "btnDone", "normalBtn");
    close->setFixedSize(110, Build::controlHeight);
    close->setDefault(true);
    rows->setAlignment(close, Qt::AlignRight);
    Texts::bind(close, "LAB_CLOSE");
    connect(close, &QPushButton::clicked, this, &QDialog::accept);
    return page;
}

void DialogUserInfo::refreshInfo()
{
    const AutoLogger trace("DialogUserInfo::refreshInfo");
    QString email, name, country, birthday;
    UserAccountController::getInstance()->getUserInfo(email, name, country, birthday);
    const auto show = [this](const char* group, const char* label, const QString& value) {
        findChild<QLabel*>(label)->setText(value);
        findChild<QWidget*>(group)->setVisible(!value.isEmpty());
    };
    show("vInfoContainer", "lab_userName", name);
    show("vEmailContainer", "lab_email", email);
    show("vCountryContainer", "lab_country", country);
    findChild<QWidget*>("btnEdit")->setEnabled(!CorvellCloud::webPage(PROFILE_PAGE).isEmpty());
    const QDate day = QDate::fromString(birthday, "yyyy-MM-dd");
    show("vBirthDayContainer", "lab_birthDay",
         day.isValid() ? QLocale::system().toString(day, QLocale::ShortFormat) : QString());
}

void DialogUserInfo::logout()
{
    CorvellCloud::getInstance()->logout();
    UserAccountController::getInstance()->clear();
}

void DialogUserInfo::showEvent(QShowEvent* event)
{
    refreshInfo();
    findChild<QWidget*>("tabUserInfo")->setFocus(); // no button has been chosen yet
    FramelessDialog::showEvent(event);
}
