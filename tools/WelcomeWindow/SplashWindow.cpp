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

struct Words {
    const char *language, *headline, *status;
};

// English first: it stands for every language that is not listed.
constexpr Words words[] = {
    {"en_US", "Vireocast is opening…", "Initializing"},
    {"de_DE", "Vireocast wird eröffnet...", "Initialisierung"},
    {"es_ES", "Vireocast está abriendo...", "Inicializando"},
    {"fr_FR", "Vireocast ouvre...", "Initialisation"},
    {"ja_JP", "Vireocast が開設される。", "初期化中"},
    {"ko_KR", "Vireocast 가 열립니다.", "초기화 중"},
    {"ru_RU", "Vireocast открывает...", "Инициализация"},
    {"th_TH", "Vireocast กำลังเปิดให้บริการ", "กำลังเริ่มต้น"},
    {"zh_CN", "Vireocast 即将启用", "正在初始化"},
    {"zh_TW", "Vireocast 開啟中...", "正在初始化"},
};

const Words& wordsIn(const QString& language)
{
    const auto row =
        std::ranges::find_if(words, [&](const Words& entry) { return language == entry.language; });
    return row == std::end(words) ? words[0] : *row;
}

} // namespace

SplashWindow::SplashWindow(const QString& language) : m_statusText(wordsIn(language).status)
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
    headline->setText(wordsIn(language).headline);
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
    m_status->setText(m_statusText + QString(m_dots, '.'));
}
