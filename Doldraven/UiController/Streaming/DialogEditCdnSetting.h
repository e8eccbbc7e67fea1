// The editor of one stream target.
//
//   editor.setCdnInfo(settings->getStreamProfileInfo2(id), true);
//   if (editor.exec() == QDialog::Accepted) …
//
// A target on a streaming platform first needs an account of that platform, which the user links in the
// browser. The link stores it in the target; apart from that, only OK writes to the store. Leaving a new
// target in any other way removes whatever is stored under its id. The object may be reused: setCdnInfo()
// sets the whole form.
#pragma once
#include "Doldraven/Util/Cloud/CloudTypes.h"
#include "Doldraven/Util/Settings/VideoCodec.h"
#include "ui/FramelessDialog.h"
#include <memory>

class DialogEditCdnSetting : public FramelessDialog {
    Q_OBJECT
public:
    explicit DialogEditCdnSetting(QWidget* parent = nullptr);
    ~DialogEditCdnSetting() override;

    // Prepares one use. When adding, `target` holds the initial values; an empty id gets a new one.
    void setCdnInfo(const StreamProfileInfo2& target, bool editMode);

public slots:
    // The formats that this computer can encode. H.264 and the target's stored format are always offered.
    void setVideoFormats(const QList<VideoCodec>& formats);
    // Checks again whether an attached device permits AV1.
    void slotDeviceChanged();

    void accept() override;
    void reject() override;

signals:
    // Emitted after OK has stored the target, with its landscape resolution.
    void addNewStream(const QString& strId, CDN_TYPE eType, const QString& strServiceName, QSize resolution,
                      int fps);

private:
    struct Form;

    void showPlatform();
    void onPlatformChosen();
    void onLinked(const CloudResult& result);
    void readFacebookPages();
    void fillPublishList(const QString& selectedId);
    void showFailure(const CloudResult& result);
    void fillFormats(VideoCodec selected);
    void updateRows();
    void checkEnableConfirm();
    StreamProfileInfo2 enteredTarget() const;

    std::unique_ptr<Form> m_form;
    QPushButton* m_ok;
    // The values that the form started from, with the platform chosen since.
    StreamProfileInfo2 m_target;
    QList<VideoCodec> m_videoFormats;
    bool m_editMode = false;
    // See canSaveStreamTarget().
    bool m_ready = false;
};
