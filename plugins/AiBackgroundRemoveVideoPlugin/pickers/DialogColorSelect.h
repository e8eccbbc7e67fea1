// Picks one colour with a click on a picture:
//
//   DialogColorSelect dialog(path, this);
//   if (dialog.exec() == QDialog::Accepted) use(dialog.m_imageWidget->m_selectColor);
#pragma once
#include "plugins/AiBackgroundRemoveVideoPlugin/pickers/PictureDialog.h"
#include "plugins/AiBackgroundRemoveVideoPlugin/pickers/WidgetImgSelect.h"

class DialogColorSelect : public PictureDialog {
    Q_OBJECT

public:
    DialogColorSelect(const QString& picturePath, QWidget* parent);

    WidgetImgSelect* const m_imageWidget;

private:
    explicit DialogColorSelect(WidgetImgSelect* view, QWidget* parent);
};
