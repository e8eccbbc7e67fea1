// Chooses the range of colours that the chroma key removes, on a picture that shows that range in red.
//
//   DialogBackgroundColorSelect dialog(path, this);
//   dialog.setMaxHue(maxHue);
//   dialog.setMinHsv(minHue, minSaturation, minValue);
//   if (dialog.exec() == QDialog::Accepted) { dialog.getMaxHue(maxHue); … }
//
// All numbers run from 0 to 1. What the user leaves alone comes back unchanged.
#pragma once
#include "plugins/AiBackgroundRemoveVideoPlugin/pickers/PictureDialog.h"
#include "plugins/AiBackgroundRemoveVideoPlugin/pickers/WidgetImg.h"

class QFormLayout;
class QSlider;
class QSpinBox;

class DialogBackgroundColorSelect : public PictureDialog {
    Q_OBJECT

public:
    DialogBackgroundColorSelect(const QString& picturePath, QWidget* parent);

    void setMaxHue(float maxHue);
    void setMinHsv(float hue, float saturation, float value);
    void getMaxHue(float& maxHue) const;
    void getMinHsv(float& hue, float& saturation, float& value) const;

private:
    // A slider with its number, both in thousandths.
    struct Bound {
        float ColorRange::*value;
        QSlider* slider;
        QSpinBox* number;
    };

    explicit DialogBackgroundColorSelect(WidgetImg* view, QWidget* parent);
    void addBound(float ColorRange::*value, const QString& name, const char* textId, QFormLayout* form);
    void onEdited(float ColorRange::*value, int thousandths);
    void setRange(const ColorRange& range);

    WidgetImg* const m_imageWidget;
    QList<Bound> m_bounds;
};
