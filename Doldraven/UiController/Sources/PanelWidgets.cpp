#include "Doldraven/UiController/Sources/PanelWidgets.h"
#include "ui/DialogFrame.h"
#include "ui/FormParts.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include <QCheckBox>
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

// It takes the width that the rest of the row leaves, and wraps.
static QLabel* addRowName(QHBoxLayout* row)
{
    auto* name = Build::add<QLabel>(row, {}, "rowName");
    name->setWordWrap(true);
    row->setStretchFactor(name, 1);
    return name;
}

namespace PanelWidgets {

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
    auto* chooser =
        new QFileDialog(parent, uiText("LAB_CHANGE_PATH"), QDir(folder).exists() ? folder : QDir::homePath());
    chooser->setFileMode(QFileDialog::Directory);
    chooser->setOptions(QFileDialog::ShowDirsOnly | QFileDialog::DontResolveSymlinks);
    DialogFrame::addTo(*chooser);
    return chooser;
}

QLabel* addField(QBoxLayout* layout, const QString& nameId, QWidget* field, int stretch)
{
    auto* name = new QLabel;
    Look::setClass(name, "fieldName");
    Texts::bind(name, nameId);
    name->setBuddy(field);
    if (field->sizePolicy().verticalPolicy() == QSizePolicy::Fixed) field->setFixedHeight(controlHeight);

    auto* column = new QVBoxLayout;
    column->setSpacing(6);
    column->addWidget(name);
    column->addWidget(field);
    layout->addLayout(column, stretch);
    return name;
}

QLabel* addValue(QBoxLayout* layout, const QString& name)
{
    QHBoxLayout* row = Build::row(Build::add<QWidget>(layout, {}), {}, 8);
    addRowName(row)->setText(name);
    return Build::add<QLabel>(row, {}, "groupTitle");
}

QCheckBox* addSwitch(QBoxLayout* layout, const QString& objectName, const QString& nameId)
{
    auto* line = Build::add<QWidget>(layout, {});
    line->setMinimumHeight(controlHeight);
    QHBoxLayout* row = Build::row(line, {}, 8);
    QLabel* name = addRowName(row);
    Texts::bind(name, nameId);
    auto* toggle = Build::add<QCheckBox>(row, objectName, "1");
    toggle->setFixedSize(40, 22); // without the space for a text
    toggle->setFocusPolicy(Qt::TabFocus);
    name->setBuddy(toggle);
    return toggle;
}

QPushButton* addButton(QBoxLayout* layout, const QString& objectName, const QString& textId,
                       const char* cssClass)
{
    return Build::addButton(layout, objectName, textId, cssClass);
}

QLabel* addNote(QBoxLayout* layout, const QString& objectName, const QString& textId, const char* cssClass)
{
    return Build::addText(layout, cssClass, textId, objectName);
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
