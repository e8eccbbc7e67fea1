// Connects the tool row's drag-mode, zoom, transform, vertical-fit and grid switches to their popups and to
// the screens, and offers each when it applies to the selected source.
#pragma once
#include "Doldraven/mainwindow/Frame/ToolRow.h"

class DialogFillModeControl;
class PreviewArea;

class PreviewTools : public QObject {
    Q_OBJECT
public:
    PreviewTools(const ToolRow::Tools& tools, PreviewArea& preview);

signals:
    void zoomRefused(); // the selected camera frames people by itself

private:
    void fillModeStateChanged();

    const ToolRow::Tools m_tools;
    PreviewArea& m_preview;
    DialogFillModeControl* m_fillPopup;
};
