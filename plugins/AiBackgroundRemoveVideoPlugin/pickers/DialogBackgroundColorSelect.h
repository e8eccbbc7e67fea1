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

class QSlider;
class WidgetImg;

class DialogBackgroundColorSelect : public PictureDialog {
    Q_OBJECT

public:
    DialogBackgroundColorSelect(const QString& picturePath, QWidget* parent);

    void setMaxHue(float maxHue);
    void setMinHsv(float hue, float saturation, float value);
    void getMaxHue(float& maxHue) const;
    void getMinHsv(float& hue, float& saturation, float& value) const;

private:
    WidgetImg* m_imageWidget;
    QSlider *m_minHue, *m_maxHue, *m_minSaturation, *m_minValue;
};
