#include "Doldraven/UiController/Settings/Support/WidgetAboutFeedbackPage.h"
#include "Doldraven/UiController/Settings/General/VersionList.h"
#include "Doldraven/UiController/Settings/Support/ReportFiles.h"
#include "Doldraven/UiController/Settings/Support/ReportForm.h"
#include "Doldraven/UiController/Settings/Support/ReportUpload.h"
#include "Doldraven/Util/Analytics/Ga4Library.h"
#include "Doldraven/Util/Analytics/PlatformInfoCollector.h"
#include "Doldraven/Util/EmailAddress.h"
#include "ui/AutoLogger.h"
#include "ui/Build.h"
#include "ui/Desktop.h"
#include "ui/Endpoints.h"
#include "ui/Texts.h"
#include "ui/widgets/BYCombobox.h"
#include <QApplication>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QRegularExpression>

using namespace std::chrono_literals;

namespace {

constexpr const char* reportPath = "/Tapewell_support/tapewell_support_api.php";

QString serviceAddress()
{
    return Endpoints::value("Support/ReportAddress");
}

bool holdsAddress(const QString& text)
{
    static const QRegularExpression address("\\b" + EMAIL_ADDRESS + "\\b",
                                            QRegularExpression::CaseInsensitiveOption);
    return address.match(text).hasMatch();
}

template <class Field>
Field* named(Field* field, const char* objectName)
{
    field->setObjectName(objectName);
    return field;
}

} // namespace

WidgetAboutFeedbackPage::WidgetAboutFeedbackPage(QWidget* parent)
    : QWidget(parent), m_category(named(new BYCombobox, "cbSuggestCategory")),
      m_name(named(new QLineEdit, "nameTextEdit")), m_email(named(new QLineEdit, "mailTextEdit")),
      m_description(named(new QPlainTextEdit, "edSuggestDescribe"))
{
    setObjectName("WidgetAboutFeedbackPage");
    QVBoxLayout* page = Build::column(this, {16, 16, 16, 16}, 16);
    m_noService = Build::addText(page, "rowName", "LAB_REPORT_NO_SERVICE", "labelNoService");
    createForm(page);
    Build::add<QLabel>(page, {}, "line")->setFixedHeight(1);
    createSystemInfoRows(page);
    page->addStretch();
    Build::addText(page, "rowInfo", "LAB_REPORT_CONTENTS", "labelContents");

    m_percentTimer.setInterval(150ms);
    connect(&m_percentTimer, &QTimer::timeout, this, [this] { showPercent(qMin(90, m_percent + 10)); });
    Texts::onLanguageChange(this, [this] { translateChoices(); });
    showSystemInfo(None);
}

WidgetAboutFeedbackPage::~WidgetAboutFeedbackPage()
{
    m_collecting.request_stop();
    m_sending.request_stop();
}

void WidgetAboutFeedbackPage::createForm(QVBoxLayout* page)
{
    m_category->addItems({{}, {}});
    m_description->setTabChangesFocus(true);
    m_description->setFixedHeight(80); // so that all of the page fits into the dialog
    Build::addField(page, "LAB_QUESTION_CATEGORY", m_category);
    QVBoxLayout* person = Build::column(Build::add<QWidget>(page, {}), {}, 4);
    QHBoxLayout* fields = Build::row(Build::add<QWidget>(person, {}), {}, 16);
    Build::addField(fields, "LAB_NAME", m_name, 1);
    Build::addField(fields, "LAB_EMAIL", m_email, 1);
    m_badEmail = Build::addText(person, "errorLabel", "LAB_REPORT_BAD_EMAIL", "labelBadEmail");
    Build::keepPlace(m_badEmail);
    Build::addField(page, "LAB_PROBLEM_DETAIL", m_description);

    connect(m_category, &QComboBox::currentIndexChanged, this, &WidgetAboutFeedbackPage::translateChoices);
    connect(m_email, &QLineEdit::editingFinished, this, &WidgetAboutFeedbackPage::checkReportInput);
    for (const QLineEdit* field : {m_name, m_email})
        connect(field, &QLineEdit::textChanged, this, &WidgetAboutFeedbackPage::checkReportInput);
    connect(m_description, &QPlainTextEdit::textChanged, this, &WidgetAboutFeedbackPage::checkReportInput);
}

void WidgetAboutFeedbackPage::createSystemInfoRows(QVBoxLayout* page)
{
    QVBoxLayout* rows = Build::column(Build::add<QWidget>(page, "containerSystemInfo"), {}, 8);
    Texts::bind(Build::add<QLabel>(rows, {}, "groupTitle"), "LAB_SYSTEM_DIAGNOSTEC");
    Build::addText(rows, "rowInfo", "LAB_GENERATE_SYSTEM_CONFIGURATION_IFO");

    QWidget* line = Build::add<QWidget>(rows, {});
    line->setFixedHeight(Build::controlHeight);
    QHBoxLayout* row = Build::row(line);
    m_create = Build::addButton(row, "btnCreate", "LAB_GENERATE_SYSTEM_INFOR");
    m_percentText = Build::add<QLabel>(row, "lbPercent", "rowName");
    m_readyButtons = Build::add<QWidget>(row, {});
    QHBoxLayout* buttons = Build::row(m_readyButtons, {}, 8);
    m_open = Build::addButton(buttons, "btnOpen", "LAB_OPEN_SAVE_FOLDER");
    QPushButton* remove = Build::iconButton("btnDelete", "groupBtn", "LAB_DELETE", "ic_delete");
    remove->setFixedSize(32, 32);
    buttons->addWidget(remove);
    row->addStretch();

    connect(m_create, &QPushButton::clicked, this, &WidgetAboutFeedbackPage::generateSystemInfo);
    connect(m_open, &QPushButton::clicked, this, &WidgetAboutFeedbackPage::openSaveFolder);
    connect(remove, &QPushButton::clicked, this, &WidgetAboutFeedbackPage::deleteSystemInfo);
}

void WidgetAboutFeedbackPage::translateChoices()
{
    m_category->setItemText(0, uiText("LAB_PROBLEM_REPORT"));
    m_category->setItemText(1, uiText("LAB_FEATURE_SUGGESTION"));
    m_description->setPlaceholderText(
        uiText(m_category->currentIndex() == 0 ? "LAB_PROBLEM" : "LAB_FEEDBACK"));
    showPercent(m_percent);
}

void WidgetAboutFeedbackPage::showEvent(QShowEvent* event)
{
    QWidget::showEvent(event);
    m_noService->setHidden(!serviceAddress().isEmpty());
    checkReportInput();
    VersionList::readMissingVersions(this); // for the report
}

void WidgetAboutFeedbackPage::checkReportInput()
{
    const bool validEmail = holdsAddress(m_email->text());
    m_badEmail->setVisible(!validEmail && !m_email->text().isEmpty() && !m_email->hasFocus());
    emit updateReportBtnStatus(!m_name->text().isEmpty() && validEmail &&
                               !m_description->toPlainText().isEmpty() && m_systemInfo != Generating &&
                               m_noService->isHidden());
}

void WidgetAboutFeedbackPage::showSystemInfo(SystemInfo state)
{
    // A clicked button that hides would pass the focus on to the next one.
    if (m_create->parentWidget()->isAncestorOf(QApplication::focusWidget())) setFocus();
    m_systemInfo = state;
    m_create->setVisible(state == None);
    m_percentText->setVisible(state == Generating);
    m_readyButtons->setVisible(state == Ready);
    if (state != Generating) m_percentTimer.stop();
    checkReportInput();
}

void WidgetAboutFeedbackPage::showPercent(int percent)
{
    m_percent = percent;
    m_percentText->setText(uiText("LAB_GENERATING").replace("{}", QString::number(percent) + '%'));
}

void WidgetAboutFeedbackPage::generateSystemInfo()
{
    PlatformInfoCollector::getInstance(); // starts to collect what the form will say about the computer
    showPercent(0);
    showSystemInfo(Generating);
    m_percentTimer.start();
    m_collecting = {};
    m_worker.post(
        [stop = m_collecting.get_token()] {
            ReportFiles::createSystemInfo(stop);
            return stop;
        },
        [this](const std::stop_token& stop) {
            if (!stop.stop_requested()) showSystemInfo(Ready);
        });
}

void WidgetAboutFeedbackPage::openSaveFolder()
{
    m_open->setEnabled(false);
    m_worker.post([stop = m_collecting.get_token()] { return ReportFiles::fillSaveFolder(stop); },
                  [this, stop = m_collecting.get_token()](const QString& folder) {
                      m_open->setEnabled(true);
                      if (!stop.stop_requested()) Desktop::openFolder(folder);
                  });
}

void WidgetAboutFeedbackPage::deleteSystemInfo()
{
    m_collecting.request_stop();
    m_worker.post([] { ReportFiles::removeGeneratedFiles(); });
    showSystemInfo(None);
}

void WidgetAboutFeedbackPage::submitFeedback()
{
    const ProblemReport report{.name = m_name->text(),
                               .email = m_email->text(),
                               .description = m_description->toPlainText(),
                               .isSuggestion = m_category->currentIndex() != 0,
                               .withSystemInfo = m_systemInfo == Ready};
    m_sending = {};
    m_worker.post(
        [report, stop = m_sending.get_token()] {
            const QByteArray files = ReportFiles::pack(report.withSystemInfo, stop);
            return std::make_shared<std::string>(vc::fetch::form(reportFields(report, files)));
        },
        [this, stop = m_sending.get_token()](const std::shared_ptr<std::string>& form) {
            if (!stop.stop_requested()) upload(std::move(*form));
        });
}

void WidgetAboutFeedbackPage::upload(std::string form)
{
    m_upload = new ReportUpload(serviceAddress() + reportPath, std::move(form), this);
    connect(m_upload, &ReportUpload::progress, this, &WidgetAboutFeedbackPage::sendFeedbackProgress);
    connect(m_upload, &ReportUpload::finished, this, [this](const vc::fetch::Result& result) {
        UI_LOG(Info) << "[TestFeedback] feedbackResult =" << result.ok() << result.message.c_str();
        Ga4Library::getInstance()->sendClickEvent("Btn_Feedback_Send");
        emit sendFeedbackFinish(int(result.error), result.ok());
    });
}

void WidgetAboutFeedbackPage::cancelFeedback()
{
    m_sending.request_stop();
    delete m_upload;
}

bool WidgetAboutFeedbackPage::hasPendingReport() const
{
    return m_systemInfo != None || !m_name->text().isEmpty() || !m_email->text().isEmpty() ||
           !m_description->toPlainText().isEmpty();
}

void WidgetAboutFeedbackPage::resetFeedbackPage()
{
    m_category->setCurrentIndex(0);
    m_name->clear();
    m_email->clear();
    m_description->clear();
    deleteSystemInfo();
}
