// Chooses the window of a window source from the open windows of other programs.
#pragma once
#include "Doldraven/UiController/Sources/Forms/SourceForm.h"
#include <QMap>
#include <QTimer>
#include <optional>
#include <qvxsdk/Source/QvxCaptureTarget.h>

class QListWidget;

class WindowForm : public SourceForm {
    Q_OBJECT
public:
    WindowForm();

    bool isComplete() const override;
    QString addTo(const SceneEditor& scene) override;
    bool applyEdit() override;

private:
    void load(DeviceSettingController& settings, const GraphVideoSourceInfo& source) override;
    std::optional<QVXSDK::Source::QvxWindowInfo> chosenWindow() const;
    void updateList();

    QMap<quint64, QVXSDK::Source::QvxWindowInfo> m_windows; // by handle
    QListWidget* m_list;
    QTimer m_refreshTimer;
    quint64 m_loadedHandle = 0;
};
