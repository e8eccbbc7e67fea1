// Chooses the file of a picture source and shows it, without waiting for a drive that does not answer.
#pragma once
#include "Doldraven/UiController/Sources/Forms/SourceForm.h"
#include <QDateTime>
#include <QImage>

class PictureLabel;
class QLineEdit;

class PictureForm : public SourceForm {
    Q_OBJECT
public:
    PictureForm();

    bool isComplete() const override { return !m_size.isEmpty(); }
    QString addTo(const SceneEditor& scene) override;
    bool applyEdit() override;

private:
    void load(DeviceSettingController& settings, const GraphVideoSourceInfo& source) override;
    QString path() const;
    bool isShown() const;
    void browse();
    void lookAtFile();
    void showFile(QSize size);
    void showPreview(const QImage& image);

    QLineEdit* m_path;
    PictureLabel* m_preview;
    QSize m_size; // of the chosen picture; empty for one that cannot be shown, and until the drive answers
    bool m_isTooLarge = false;
    int m_slowLooks = 0; // of files on drives that have not answered yet
    QString m_shownPath; // the file of the edited source, and when it was read
    QDateTime m_shownSince;
};
