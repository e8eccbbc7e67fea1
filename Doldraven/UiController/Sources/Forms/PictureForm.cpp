#include "Doldraven/UiController/Sources/Forms/PictureForm.h"
#include "Doldraven/Manager/CGraphManager.h"
#include "Doldraven/Manager/Graph/SourceRequest.h"
#include "Doldraven/UiController/Sources/PanelWidgets.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "ui/Background.h"
#include "ui/Build.h"
#include "ui/DialogFrame.h"
#include "ui/Texts.h"
#include <QFileDialog>
#include <QImageReader>
#include <QLineEdit>
#include <QPushButton>
#include <QUuid>

namespace {

constexpr int largestPicture = 1024; // MB, for the 16384 by 16384 pixels that a source may have

QString newDeviceId(const SceneEditor& scene)
{
    return scene.unusedDeviceId("ImageCapture_" + QUuid::createUuid().toString() + '_');
}

QImage readPreview(const QString& path)
{
    QImageReader reader(path);
    reader.setDecideFormatFromContent(true);
    reader.setAutoTransform(true);
    const QSize size = reader.size();
    reader.setScaledSize(
        size.scaled(size.boundedTo(PanelWidgets::largestPreview), Qt::KeepAspectRatio).expandedTo({1, 1}));
    return reader.read();
}

} // namespace

PictureForm::PictureForm() : m_path(new QLineEdit), m_preview(new PictureLabel)
{
    m_path->setObjectName("editPicturePath");
    m_path->setFixedHeight(Build::controlHeight);
    auto* file = new QWidget;
    QHBoxLayout* row = Build::row(file, {}, 8);
    row->addWidget(m_path);
    const QPushButton* browseButton = Build::addButton(row, "btnBrowsePicture", "LAB_BROWSE_PICTURE");
    Build::addField(fields(), "LAB_PICTURE_FILE", file);
    fields()->addWidget(m_preview, 1);
    setFocusProxy(m_path);
    QImageReader::setAllocationLimit(largestPicture); // the usual limit is below an A4 page at 600 dpi

    connect(browseButton, &QPushButton::clicked, this, &PictureForm::browse);
    connect(m_path, &QLineEdit::textChanged, this, &PictureForm::lookAtFile);
    lookAtFile();
}

QString PictureForm::addTo(const SceneEditor& scene)
{
    const QFileInfo file(path());
    const QString id = newDeviceId(scene);
    GlobalSettingController::getInstance()->setPicturePath(file.path());
    return scene.graph()->addImageToGraph(id, file.fileName(), path()) ? id : QString();
}

bool PictureForm::applyEdit()
{
    if (isShown()) return true;
    const QFileInfo file(path());
    const QString id = newDeviceId(editedScene());
    GlobalSettingController::getInstance()->setPicturePath(file.path());
    return editedScene().replace(editedId(), id, m_size, [&](CGraphManager& graph) {
        return graph.updateImageToGraph(editedId(), id, file.fileName(), path());
    });
}

void PictureForm::load(DeviceSettingController&, const GraphVideoSourceInfo& source)
{
    m_shownPath = source.strDevicePath;
    m_shownSince = source.openedAt;
    m_path->setText(m_shownPath);
}

// Not if the file was saved again since: the preview shows its new picture.
bool PictureForm::isShown() const
{
    const QString file = path();
    if (file != m_shownPath) return false;
    const auto changed = Background::soon([file] { return QFileInfo(file).metadataChangeTime(); });
    return !changed || *changed < m_shownSince;
}

QString PictureForm::path() const
{
    QString typed = m_path->text();
    if (typed.startsWith("file://")) typed = QUrl(typed.trimmed()).toLocalFile(); // copied in a file manager
    if (typed.startsWith("~/")) typed.replace(0, 1, QDir::homePath());
    return typed.isEmpty() ? QString() : QFileInfo(typed).absoluteFilePath();
}

void PictureForm::browse()
{
    // The dialog would take the last part of a missing folder for the name of a file.
    const QString folder = GlobalSettingController::getInstance()->getPicturePath();
    const QString start = isComplete() ? path() : Background::hasFolder(folder) ? folder : QDir::homePath();
    auto* dialog = new QFileDialog(this, uiText("LAB_CHOOSE_PICTURE"), start,
                                   uiText("LAB_PICTURE_FILTER") + " (*.png *.jpg *.jpeg *.bmp)");
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    dialog->setFileMode(QFileDialog::ExistingFile);
    connect(dialog, &QFileDialog::fileSelected, this, [this](const QString& file) {
        m_path->setText(file);
        lookAtFile();       // the same file may have been saved again
        m_path->setFocus(); // so that Enter confirms it
    });
    DialogFrame::addTo(*dialog);
    dialog->open();
}

void PictureForm::lookAtFile()
{
    const QString file = path();
    const auto look = [file] { return SourceRequest::pictureSize(file); };
    // While a drive is slow, each key press would wait for it again.
    if (const auto size = m_slowLooks ? std::nullopt : Background::soon(look)) return showFile(*size);
    showFile({});
    m_preview->setText(uiText("LAB_PICTURE_WAITING"));
    ++m_slowLooks;
    Background::later(look, this, [=, this](QSize size) {
        --m_slowLooks;
        if (file == path()) showFile(size);
    });
}

void PictureForm::showFile(QSize size)
{
    m_isTooLarge = std::max(size.width(), size.height()) >= SourceRequest::pictureLimit;
    m_size = m_isTooLarge ? QSize() : size;
    showPreview({});
    emit completeChanged();
    if (!isComplete()) return;
    const QString file = path();
    Background::later([file] { return readPreview(file); }, this,
                      [=, this](const QImage& image) {
                          if (file != path()) return;
                          if (image.isNull()) m_size = {};
                          showPreview(image);
                          emit completeChanged();
                      });
}

void PictureForm::showPreview(const QImage& image)
{
    m_preview->setImage(image);
    const char* const problem = path().isEmpty() ? "LAB_NO_PICTURE_CHOSEN"
                                : m_isTooLarge   ? "LAB_PICTURE_TOO_LARGE"
                                                 : "LAB_PICTURE_UNREADABLE";
    m_preview->setText(isComplete() ? QString() : uiText(problem));
}
