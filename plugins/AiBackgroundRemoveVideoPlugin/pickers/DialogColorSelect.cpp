#include "plugins/AiBackgroundRemoveVideoPlugin/pickers/DialogColorSelect.h"
#include "ui/AutoLogger.h"
#include <QPushButton>

DialogColorSelect::DialogColorSelect(const QString& picturePath, QWidget* parent)
    : DialogColorSelect(new WidgetImgSelect(picturePath), parent)
{
}

DialogColorSelect::DialogColorSelect(WidgetImgSelect* view, QWidget* parent)
    : PictureDialog(view, parent), m_imageWidget(view)
{
    const AutoLogger trace("DialogColorSelect::DialogColorSelect");
    resize(664, 456);
    setTitleId("LAB_SELECT_COLOR");
    closeButton()->setObjectName("btnCancel");
    view->setFocus(); // not to a button, which would then be marked
    connect(view, &WidgetImgSelect::selectColor, this, &QDialog::accept);
}
