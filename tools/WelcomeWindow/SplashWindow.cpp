#include "tools/WelcomeWindow/SplashWindow.h"
#include "platform/process/process.h"
#include "ui/Build.h"
#include "ui/Look.h"
#include <QApplication>
#include <QLabel>
#include <QProgressBar>
#include <unistd.h>

namespace {

constexpr int checkInterval = 200;
constexpr int maxChecks = 3000; // 10 minutes
constexpr int dotsInterval = 100;
constexpr int maxDots = 6;

// English first: it stands for every language that is not listed.
constexpr std::pair<const char*, const char*> headlines[] = {
    {"en_US", "Vireocast is opening…"},      {"de_DE", "Vireocast wird eröffnet..."},
    {"es_ES", "Vireocast está abriendo..."}, {"fr_FR", "Vireocast ouvre..."},
    {"ja_JP", "Vireocast が開設される。"},   {"ko_KR", "Vireocast 가 열립니다."},
    {"ru_RU", "Vireocast открывает..."},     {"th_TH", "Vireocast กำลังเปิดให้บริการ"},
    {"zh_CN", "Vireocast 即将启用"},         {"zh_TW", "Vireocast 開啟中..."},
};

QString headlineIn(const QString& language)
{
    const auto row =
        std::ranges::find_if(headlines, [&](const auto& entry) { return language == entry.first; });
    return QString::fromUtf8((row == std::end(headlines) ? headlines[0] : *row).second);
}

} // namespace

SplashWindow::SplashWindow(const QString& language)
{
    setWindowFlag(Qt::Tool); // no button in the task bar
    setWindowFlag(Qt::WindowDoesNotAcceptFocus);
    setTitle("Vireocast");
    setCloseButtonVisible(false);
    setFixedSize(540, 220);

    auto* columns = Build::row(body(), {24, 0, 24, 0}, 24);
    auto* icon = Build::add<QLabel>(columns, "lbIcon");
    icon->setFixedSize(68, 68);
    icon->setAlignment(Qt::AlignCenter);
    icon->setPixmap(Look::icon("img_vireocast").pixmap(48, 48));

    auto* rows = Build::column(Build::add<QWidget>(columns, "widgetProgress"), {}, 8);
    rows->addStretch();
    auto* headline = Build::add<QLabel>(rows, "label_2");
    headline->setText(headlineIn(language));
    m_status = Build::add<QLabel>(rows, "labelStatus", "rowInfo");
    auto* progress = Build::add<QProgressBar>(rows, "progressBar");
    progress->setRange(0, 0);
    progress->setTextVisible(false);
    rows->addStretch();
    setProgressbarValue();

    m_checkTimer.callOnTimeout(this, &SplashWindow::checkTimeOutOrIsVcExist);
    m_checkTimer.start(checkInterval);
    m_dotsTimer.callOnTimeout(this, &SplashWindow::setProgressbarValue);
    m_dotsTimer.start(dotsInterval);
    connect(this, &QDialog::finished, qApp, &QCoreApplication::quit);
}

// When Vireocast ends, this process gets another parent.
void SplashWindow::checkTimeOutOrIsVcExist()
{
    if (++m_checks == maxChecks || vc::process::name(getppid()) != "Vireocast") QCoreApplication::quit();
}

void SplashWindow::setProgressbarValue()
{
    m_dots = m_dots % maxDots + 1;
    m_status->setText("Initializing" + QString(m_dots, '.'));
}
