// Chooses the screen or window of a source on a Wayland desktop: a button opens the desktop's own chooser.
// The form is complete once the first frame has arrived.
#pragma once
#include "Doldraven/Manager/Graph/ScreenShares.h"
#include "Doldraven/UiController/Sources/Forms/SourceForm.h"
#include "platform/screen/screen.h"

class PictureLabel;
class QCheckBox;
class QLabel;
class QPushButton;

class ShareForm : public SourceForm {
    Q_OBJECT
public:
    using Kind = vc::screen::Share::Kind;

    explicit ShareForm(Kind kind);

    bool isComplete() const override { return m_hasFrame; }
    QString addTo(const SceneEditor& scene) override;
    bool applyEdit() override;

private:
    void load(DeviceSettingController& settings, const GraphVideoSourceInfo& source) override;
    void choose();
    void explainFailure();
    void showShare(const ScreenShares::Share& share);
    void showFrame(const QImage& frame);
    void setMessage(const char* textId, bool isError);
    QString newDeviceId(const SceneEditor& scene) const;
    QString sourceName() const;

    const Kind m_kind;
    QPushButton* m_button;
    QLabel* m_message;
    PictureLabel* m_thumbnail;
    QCheckBox* m_hideCursor;
    bool m_hasFrame = false;
    // Of the source being edited.
    ScreenShares::Share m_loadedShare;
    bool m_loadedHideCursor = true;
    bool m_forceSdr = true;

    ScreenShares::Share m_share;
    std::unique_ptr<vc::screen::Capture> m_capture; // until the first frame
    ScreenShares::Request m_request;                // while the desktop's chooser is open
};
