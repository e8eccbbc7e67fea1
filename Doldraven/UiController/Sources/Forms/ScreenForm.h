// Chooses the screen of a screen source, and whether it shows the mouse pointer.
#pragma once
#include "Doldraven/UiController/Sources/Forms/SourceForm.h"
#include <qvxsdk/Source/QvxCaptureTarget.h>

class PictureLabel;
class QCheckBox;
class QComboBox;

class ScreenForm : public SourceForm {
    Q_OBJECT
public:
    ScreenForm();

    bool isComplete() const override;
    QString addTo(const SceneEditor& scene) override;
    bool applyEdit() override;

private:
    void load(DeviceSettingController& settings, const GraphVideoSourceInfo& source) override;
    const QVXSDK::Source::QvxScreenInfo& chosenScreen() const;
    void showThumbnail();

    QList<QVXSDK::Source::QvxScreenInfo> m_screens;
    QComboBox* m_screenBox;
    QCheckBox* m_hideCursor;
    PictureLabel* m_thumbnail;
    QList<QImage> m_thumbnails;
    // Of the source being edited.
    int m_loadedIndex = -1;
    bool m_loadedHideCursor = true;
    bool m_forceSdr = true;
};
