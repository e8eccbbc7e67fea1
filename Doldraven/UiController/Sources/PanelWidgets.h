// Small parts that the rows of the source panel and the source forms share.
#pragma once
#include "ui/widgets/IconButton.h"
#include <QLabel>

class QBoxLayout;
class QDialog;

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
inline constexpr int controlHeight = 32;

using ::iconButton;
// Shows a modal dialog without a nested event loop, so it may stay open while scenes are reloaded or the
// program ends.
void openAndDelete(QDialog* dialog);
// Adds `field` to `layout`, below a label with its name.
void addField(QBoxLayout* layout, const QString& nameId, QWidget* field, int stretch = 0);
// "1920 × 1080"
QString sizeText(QSize size);
// "1920 × 1080, 59.94 fps"
QString modeText(QSize size, double fps);
// `frameRate` holds numerator and denominator. Returns 0 for an unknown one.
double framesPerSecond(QSize frameRate);

} // namespace PanelWidgets
