#include "Doldraven/UiController/Sources/Forms/PictureForm.h"
#include "Doldraven/Manager/CGraphManager.h"
#include "Doldraven/Manager/Graph/SourceRequest.h"
#include "Doldraven/UiController/Sources/PanelWidgets.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "ui/Build.h"
#include "ui/Desktop.h"
#include "ui/DialogFrame.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include <QBoxLayout>
#include <QFileDialog>
#include <QImageReader>
#include <QLineEdit>
#include <QPushButton>
#include <QUuid>
#include <QtConcurrentRun>

namespace {

constexpr QSize largestPreview(960, 540);

QString newDeviceId(const SceneEditor& scene)
{
    return scene.unusedDeviceId("ImageCapture_" + QUuid::createUuid().toString() + '_');
}

// Looks at the header only, so it is fast enough to run on each key press.
bool isPictureFile(const QString& path)
{
    static const QByteArrayList sdkFormats{"png", "jpeg", "bmp"};
    return QFileInfo(path).isFile() && sdkFormats.contains(QImageReader::imageFormat(path));
}

QImage readPreview(const QString& path)
{
    QImageReader reader(path);
    reader.setDecideFormatFromContent(true);
    reader.setAutoTransform(true);
    const QSize size = reader.size();
    reader.setScaledSize(size.scaled(size.boundedTo(largestPreview), Qt::KeepAspectRatio).expandedTo({1, 1}));
    return reader.read();
}

} // namespace

PictureForm::PictureForm() : m_path(new QLineEdit), m_preview(new PictureLabel)
{
    m_path->setObjectName("editPicturePath");
    m_path->setFixedHeight(Build::controlHeight);
    auto* browseButton = new QPushButton;
    browseButton->setObjectName("btnBrowsePicture");
    browseButton->setAutoDefault(false);
    browseButton->setFixedHeight(Build::controlHeight);
    Look::setClass(browseButton, "normalBtn");
    Texts::bind(browseButton, "LAB_BROWSE_PICTURE");

    auto* file = new QWidget;
    auto* row = new QHBoxLayout(file);
    row->setContentsMargins({});
    row->setSpacing(8);
    row->addWidget(m_path);
    row->addWidget(browseButton);
    Build::addField(fields(), "LAB_PICTURE_FILE", file);
    fields()->addWidget(m_preview, 1);
    setFocusProxy(m_path);

    connect(browseButton, &QPushButton::clicked, this, &PictureForm::browse);
    connect(m_path, &QLineEdit::textChanged, this, &PictureForm::readFile);
    connect(&m_reader, &QFutureWatcherBase::resultReadyAt, this, [this] { showFile(m_reader.result()); });
    readFile();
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
    if (path() == m_loadedPath) return true;
    const QFileInfo file(path());
    const QString id = newDeviceId(editedScene());
    GlobalSettingController::getInstance()->setPicturePath(file.path());
    const QSize size = SourceRequest::image(id, path()).size;
    return editedScene().replace(editedId(), id, size, [&](CGraphManager& graph) {
        return graph.updateImageToGraph(editedId(), id, file.fileName(), path());
    });
}

void PictureForm::load(DeviceSettingController&, const GraphVideoSourceInfo& source)
{
    m_loadedPath = source.strDevicePath;
    m_path->setText(m_loadedPath);
}

QString PictureForm::path() const
{
    return m_path->text().isEmpty() ? QString() : QFileInfo(m_path->text()).absoluteFilePath();
}

void PictureForm::browse()
{
    // The dialog would take the last part of a missing folder for the name of a file.
    const QString folder = GlobalSettingController::getInstance()->getPicturePath();
    const QString start = m_readable                                      ? path()
                          : Desktop::folderExists(folder).value_or(false) ? folder
                                                                          : QDir::homePath();
    auto* dialog = new QFileDialog(this, uiText("LAB_CHOOSE_PICTURE"), start,
                                   uiText("LAB_PICTURE_FILTER") + " (*.png *.jpg *.jpeg *.bmp)");
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    dialog->setFileMode(QFileDialog::ExistingFile);
    connect(dialog, &QFileDialog::fileSelected, m_path, &QLineEdit::setText);
    DialogFrame::addTo(*dialog);
    dialog->open();
}

void PictureForm::readFile()
{
    m_reader.cancel();
    if (!isPictureFile(path())) return showFile({});
    m_readable = true;
    m_preview->setText({});
    m_reader.setFuture(QtConcurrent::run(readPreview, path()));
    emit completeChanged();
}

void PictureForm::showFile(const QImage& image)
{
    m_readable = !image.isNull();
    m_preview->setImage(image);
    if (!m_readable)
        m_preview->setText(uiText(path().isEmpty() ? "LAB_NO_PICTURE_CHOSEN" : "LAB_PICTURE_UNREADABLE"));
    emit completeChanged();
}
