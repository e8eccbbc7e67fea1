// Chooses the file of a picture source and shows it. The file is decoded on a worker.
#pragma once
#include "Doldraven/UiController/Sources/Forms/SourceForm.h"
#include <QFutureWatcher>
#include <QImage>

class PictureLabel;
class QLineEdit;

class PictureForm : public SourceForm {
    Q_OBJECT
public:
    PictureForm();

    bool isComplete() const override { return m_readable; }
    QString addTo(const SceneEditor& scene) override;
    bool applyEdit() override;

private:
    void load(DeviceSettingController& settings, const GraphVideoSourceInfo& source) override;
    QString path() const;
    void browse();
    void readFile();
    void showFile(const QImage& image);

    QLineEdit* m_path;
    PictureLabel* m_preview;
    QFutureWatcher<QImage> m_reader;
    bool m_readable = false;
    QString m_loadedPath;
};
