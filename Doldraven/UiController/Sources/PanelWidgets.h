// Helps the lists, rows and dialogs of the application with menus, choosers and sizes. ui/Build.h has the
// widgets.
#pragma once
#include <QLabel>

class QComboBox;
class QDialog;
class QFileDialog;
class QListWidget;
class QMenu;
namespace vc::screen {
struct Frame;
}

// A picture in a form, scaled down to fit.
class PictureLabel : public QLabel {
    Q_OBJECT
public:
    explicit PictureLabel(QWidget* parent = nullptr);
    void setImage(const QImage& image);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QImage m_image;
};

namespace PanelWidgets {

inline constexpr QSize iconSize(20, 20);
inline constexpr QSize largestPreview(960, 540);

// A copy that is no larger than a preview. Any thread may call.
QImage thumbnailOf(const vc::screen::Frame& frame);

// An empty context menu for a row of a list. Show it with popup(); it deletes itself.
QMenu* createRowMenu(QWidget* row);
// Shows a modal dialog without a nested event loop, so it may stay open while scenes are reloaded or the
// program ends.
void openAndDelete(QDialog* dialog);
// A dialog that asks for another save folder. It starts in `folder`, or in the home folder if that is missing
// or its drive does not answer.
QFileDialog* saveFolderChooser(QWidget* parent, const QString& folder);
// Keeps the current entry highlighted when the user clicks beside the entries, or with Ctrl.
void keepCurrentSelected(QListWidget* list);
// Replaces the entries without a signal. An unchanged list is left alone, because the user may have opened
// it.
void showChoices(QComboBox* list, const QStringList& labels, qsizetype current);
// "1920 × 1080"
QString sizeText(QSize size);
// "1920 × 1080, 59.94 fps", or only the size if the rate is 0, which means unknown
QString modeText(QSize size, double fps);
// `frameRate` holds numerator and denominator. Returns 0 for an unknown one.
double framesPerSecond(QSize frameRate);

} // namespace PanelWidgets
