// The text, font and colour of a text source, with a preview.
// A new text shrinks as it grows longer, so that it is not cut off, until the user chooses a size.
// While a source is edited, only the form's own preview changes: the source may be on air.
#pragma once
#include "Doldraven/Manager/Graph/TextStyle.h"
#include "Doldraven/UiController/Sources/Forms/SourceForm.h"
#include <QMap>

class ColorButton;
class PictureLabel;
class QComboBox;
class QPlainTextEdit;
class QSpinBox;

class TextForm : public SourceForm {
    Q_OBJECT
public:
    TextForm();

    bool isComplete() const override;
    QString addTo(const SceneEditor& scene) override;
    bool applyEdit() override;

private:
    void load(DeviceSettingController& settings, const GraphVideoSourceInfo& source) override;
    void createFields();
    void listFonts();
    void listFaces(const QString& wanted);
    TextStyle textStyle() const;
    void setTextStyle(const TextStyle& style);
    void onChanged();
    void fitSize();
    void updatePreview();

    QPlainTextEdit* m_text;
    QComboBox* m_family;
    QComboBox* m_face;
    QSpinBox* m_size;
    ColorButton* m_color;
    QComboBox* m_alignment;
    PictureLabel* m_preview;
    QMap<QString, QStringList> m_faces; // by family
    bool m_filling = false;
    bool m_changed = false; // by the user
    bool m_sizeChosen = false;
};
