// Chooses the window of a window source from the open windows of other programs.
#pragma once
#include "Doldraven/UiController/Sources/Forms/SourceForm.h"
#include <QMap>
#include <QTimer>
#include <memory>
#include <optional>
#include <qvxsdk/Source/QvxCaptureTarget.h>

class PictureLabel;
class QListWidget;
namespace vc::screen {
class Capture;
}

class WindowForm : public SourceForm {
    Q_OBJECT
public:
    WindowForm();
    ~WindowForm() override;

    bool isComplete() const override;
    QString addTo(const SceneEditor& scene) override;
    bool applyEdit() override;

private:
    void load(DeviceSettingController& settings, const GraphVideoSourceInfo& source) override;
    std::optional<QVXSDK::Source::QvxWindowInfo> chosenWindow() const;
    void updateList();
    void showPreview();

    QMap<quint64, QVXSDK::Source::QvxWindowInfo> m_windows; // by handle
    QListWidget* m_list;
    PictureLabel* m_preview;
    QTimer m_refreshTimer;
    quint64 m_loadedHandle = 0;
    std::unique_ptr<vc::screen::Capture> m_capture; // of the chosen window
};
