#include "Doldraven/UiController/Downloads/DownloadFileDialog.h"
#include "ui/Build.h"
#include "ui/Texts.h"
#include <QLabel>
#include <QProgressBar>
#include <QPushButton>

namespace {

DownloadFileDialog::Code codeOf(int result)
{
    switch (result) {
    case downloadFunction::Success:
        return DownloadFileDialog::Success;
    case downloadFunction::ServerFailure:
        return DownloadFileDialog::ServerFailure;
    default:
        return DownloadFileDialog::NoConnection;
    }
}

} // namespace

DownloadFileDialog::DownloadFileDialog(QWidget* parent) : FramelessDialog(parent)
{
    setObjectName("DownloadFileDialog");
    setAttribute(Qt::WA_DeleteOnClose);
    setMinimumSize(402, 202);
    setTitleId("LAB_DOWNLOAD_NOW");
    QVBoxLayout* column = Build::column(body(), {16, 16, 16, 16}, 12);
    column->addStretch();
    auto* text = Build::add<QLabel>(column, "title_2");
    m_progressBar = Build::add<QProgressBar>(column, "progressBar");
    m_progressBar->setTextVisible(false);
    m_progressBar->setValue(0);
    column->addStretch();
    const auto showProgress = [this, text] {
        text->setText(uiText("LAB_DOWNLOADING") + QStringLiteral(" %1%").arg(m_progressBar->value()));
    };
    Texts::onLanguageChange(text, showProgress);
    connect(m_progressBar, &QProgressBar::valueChanged, text, showProgress);
    connect(&m_downloader, &downloadFunction::downloadPersent, m_progressBar, &QProgressBar::setValue);
    connect(addButton("btnCancel", "LAB_BTN_CANCEL"), &QPushButton::clicked, this, &QDialog::reject);
    // No button has been chosen yet.
    body()->setFocusPolicy(Qt::ClickFocus);
    body()->setFocus();
}

void DownloadFileDialog::start(QWidget* parent, const QList<DownloadFile>& files,
                               std::function<void(const Outcome&)> done)
{
    auto* dialog = new DownloadFileDialog(parent);
    downloadFunction* downloader = &dialog->m_downloader;
    connect(downloader, &downloadFunction::allDownloadFinished, dialog,
            [dialog, downloader, done](int result) {
                dialog->QObject::disconnect(dialog, &QDialog::rejected, nullptr, nullptr);
                dialog->accept();
                done({codeOf(result), downloader->files(), downloader->failure()});
            });
    connect(dialog, &QDialog::rejected, parent, [downloader, done] {
        downloader->cancelDownload();
        done({});
    });
    dialog->open();
    downloader->startDownload(files);
}
