#include "Doldraven/UiController/Sources/PanelWidgets.h"
#include "platform/screen/screen.h"
#include "ui/Background.h"
#include "ui/DialogFrame.h"
#include "ui/Texts.h"
#include <QComboBox>
#include <QFileDialog>
#include <QListWidget>
#include <QMenu>
#include <QPainter>

PictureLabel::PictureLabel(QWidget* parent) : QLabel(parent)
{
    setObjectName("sourcePreview");
    setAlignment(Qt::AlignCenter);
    setWordWrap(true);
    setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Ignored);
    setMinimumHeight(80);
}

void PictureLabel::setImage(const QImage& image)
{
    m_image = image;
    update();
}

void PictureLabel::paintEvent(QPaintEvent* event)
{
    QLabel::paintEvent(event);
    if (m_image.isNull()) return;
    const QSize room = (size() - QSize(16, 16)) * devicePixelRatio();
    QImage shown =
        m_image.scaled(room.boundedTo(m_image.size()), Qt::KeepAspectRatio, Qt::SmoothTransformation);
    shown.setDevicePixelRatio(devicePixelRatio());
    const QSize spare = size() - shown.deviceIndependentSize().toSize();
    QPainter(this).drawImage(spare.width() / 2, spare.height() / 2, shown);
}

namespace PanelWidgets {

QImage thumbnailOf(const vc::screen::Frame& frame)
{
    const QImage image(frame.pixels.get(), frame.width, frame.height, QImage::Format_RGB32);
    const QSize size = image.size().scaled(largestPreview.boundedTo(image.size()), Qt::KeepAspectRatio);
    // An unscaled image would go on using the frame's memory.
    return image.scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation).copy();
}

QMenu* createRowMenu(QWidget* row)
{
    auto* menu = new QMenu(row);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    // Qt does not notify the row that the pointer left it for the menu, so its highlight would stay.
    QObject::connect(menu, &QMenu::aboutToHide, row, [row] {
        QList<QWidget*> highlighted = row->findChildren<QWidget*>();
        highlighted << row;
        for (QWidget* widget : std::as_const(highlighted)) {
            widget->setAttribute(Qt::WA_UnderMouse, false);
            widget->update();
        }
    });
    return menu;
}

void openAndDelete(QDialog* dialog)
{
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    dialog->open();
}

QFileDialog* saveFolderChooser(QWidget* parent, const QString& folder)
{
    const QString start = Background::hasFolder(folder) ? folder : QDir::homePath();
    auto* chooser = new QFileDialog(parent, uiText("LAB_CHANGE_PATH"), start);
    chooser->setFileMode(QFileDialog::Directory);
    chooser->setOptions(QFileDialog::ShowDirsOnly | QFileDialog::DontResolveSymlinks);
    // Typing a path over another one can leave both selected, for which Qt emits filesSelected() only.
    QObject::connect(chooser, &QFileDialog::filesSelected, chooser, [chooser](const QStringList& folders) {
        if (folders.size() > 1) emit chooser->fileSelected(folders.last());
    });
    DialogFrame::addTo(*chooser);
    return chooser;
}

void keepCurrentSelected(QListWidget* list)
{
    QObject::connect(list, &QListWidget::itemSelectionChanged, list, [list] {
        if (QListWidgetItem* current = list->currentItem(); current && !current->isSelected())
            current->setSelected(true);
    });
}

void showChoices(QComboBox* list, const QStringList& labels, qsizetype current)
{
    const QSignalBlocker blocker(list);
    QStringList shown;
    for (int i = 0; i < list->count(); ++i) shown << list->itemText(i);
    if (shown != labels) {
        list->clear();
        list->addItems(labels);
    }
    list->setCurrentIndex(int(current));
}

QString sizeText(QSize size)
{
    return QStringLiteral("%1 × %2").arg(size.width()).arg(size.height());
}

QString modeText(QSize size, double fps)
{
    if (fps <= 0) return sizeText(size);
    return uiText("LAB_SOURCE_SIZE_AND_RATE").arg(sizeText(size)).arg(qRound(fps * 100) / 100.0);
}

double framesPerSecond(QSize frameRate)
{
    return frameRate.isEmpty() ? 0 : double(frameRate.width()) / frameRate.height();
}

} // namespace PanelWidgets
