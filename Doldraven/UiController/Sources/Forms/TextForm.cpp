#include "Doldraven/UiController/Sources/Forms/TextForm.h"
#include "Doldraven/Manager/CGraphManager.h"
#include "Doldraven/Manager/SdkText.h"
#include "Doldraven/UiController/Sources/PanelWidgets.h"
#include "Doldraven/Util/Tool.h"
#include "ui/Build.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include "ui/widgets/BYCombobox.h"
#include "ui/widgets/ColorButton.h"
#include <QBoxLayout>
#include <QPainter>
#include <QPlainTextEdit>
#include <QScopedValueRollback>
#include <QSpinBox>
#include <QUuid>
#include <qvxsdk/Source/QvxTextParam.h>

namespace {

constexpr int smallestFontSize = 8;
constexpr int largestFontSize = 4000;
// Below this size, wrapping a long text reads better than shrinking it further.
constexpr int smallestFittedSize = 48;
constexpr int previewWidth = 640;

// A new text starts with the size that was accepted last.
int lastAcceptedSize = TextStyle().size;

QComboBox* comboBox(const char* objectName)
{
    auto* box = new BYCombobox;
    box->setObjectName(objectName);
    box->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    return box;
}

QHBoxLayout* addRow(QBoxLayout* layout)
{
    auto* row = new QHBoxLayout;
    row->setSpacing(16);
    layout->addLayout(row);
    return row;
}

// The face without any emphasis, for which fonts have several names.
int plainFace(const QStringList& faces)
{
    for (const char* name : {"Regular", "Book", "Roman", "Normal"})
        if (const qsizetype index = faces.indexOf(name); index >= 0) return int(index);
    return 0;
}

} // namespace

TextForm::TextForm()
    : m_text(new QPlainTextEdit), m_family(comboBox("cbbFontFamily")), m_face(comboBox("cbbFontStyle")),
      m_size(new QSpinBox), m_color(new ColorButton), m_alignment(comboBox("cbbAlignment")),
      m_preview(new PictureLabel)
{
    createFields();
    listFonts();
    TextStyle style;
    style.text = uiText("LAB_SOURCE_KIND_TEXT");
    style.family = Tool::getDefaultFont();
    style.face = "Regular";
    style.size = lastAcceptedSize;
    setTextStyle(style);

    connect(m_family, &QComboBox::currentIndexChanged, this, [this] { listFaces(m_face->currentText()); });
    for (const QComboBox* box : {m_family, m_face, m_alignment})
        connect(box, &QComboBox::currentIndexChanged, this, &TextForm::onChanged);
    connect(m_text, &QPlainTextEdit::textChanged, this, &TextForm::onChanged);
    connect(m_size, &QSpinBox::valueChanged, this, [this] {
        m_sizeChosen = true;
        onChanged();
    });
    connect(m_color, &ColorButton::colorChanged, this, &TextForm::onChanged);
}

void TextForm::createFields()
{
    m_text->setObjectName("editText");
    m_text->setTabChangesFocus(true);
    m_text->setFixedHeight(60);
    m_size->setObjectName("spinFontSize");
    m_size->setRange(smallestFontSize, largestFontSize);
    m_color->setObjectName("btnTextColor");
    m_color->setAutoDefault(false);
    for (const char* id : {"LAB_TEXT_ALIGN_LEFT", "LAB_TEXT_ALIGN_CENTER", "LAB_TEXT_ALIGN_RIGHT"})
        m_alignment->addItem(uiText(id));

    using Build::addField;
    addField(fields(), "LAB_SOURCE_KIND_TEXT", m_text);
    QHBoxLayout* font = addRow(fields());
    addField(font, "LAB_TEXT_FONT", m_family, 1);
    addField(font, "LAB_TEXT_STYLE", m_face, 1);
    QHBoxLayout* look = addRow(fields());
    QHBoxLayout* sizeAndColor = addRow(look);
    addField(sizeAndColor, "LAB_TEXT_SIZE", m_size, 1);
    addField(sizeAndColor, "LAB_TEXT_COLOR", m_color, 1);
    look->setStretchFactor(sizeAndColor, 1);
    addField(look, "LAB_TEXT_ALIGNMENT", m_alignment, 1);
    fields()->addWidget(m_preview, 1);
    setFocusProxy(m_text);
}

void TextForm::listFonts()
{
    for (const auto& font : QVXSDK::Source::QvxTextFontInfo::getFonts()) {
        const QString family = QString::fromUtf8(font.mFamily.getString());
        const QString localized = toQString(font.mLocalizedFamily);
        m_family->addItem(localized.isEmpty() ? family : localized, family);
        for (const auto& face : font.mFaces) m_faces[family] << QString::fromUtf8(face.getString());
    }
}

void TextForm::listFaces(const QString& wanted)
{
    const QSignalBlocker blocker(m_face);
    m_face->clear();
    const QStringList faces = m_faces.value(m_family->currentData().toString());
    m_face->addItems(faces);
    const int index = m_face->findText(wanted);
    m_face->setCurrentIndex(index >= 0 ? index : plainFace(faces));
}

TextStyle TextForm::textStyle() const
{
    return {m_text->toPlainText(), m_family->currentData().toString(), m_face->currentText(), m_size->value(),
            m_color->color(),      m_alignment->currentIndex()};
}

void TextForm::setTextStyle(const TextStyle& style)
{
    const QScopedValueRollback filling(m_filling, true);
    m_text->setPlainText(style.text);
    m_text->selectAll();
    // A font that is no longer installed stays the source's until the user chooses another.
    if (m_family->findData(style.family) < 0) m_family->addItem(style.family, style.family);
    m_family->setCurrentIndex(m_family->findData(style.family));
    listFaces(style.face);
    m_size->setValue(style.size);
    m_color->setColor(style.color);
    m_alignment->setCurrentIndex(std::clamp(style.alignment, 0, m_alignment->count() - 1));
    updatePreview();
}

void TextForm::onChanged()
{
    if (m_filling) return;
    m_changed = true;
    if (!m_sizeChosen) fitSize();
    updatePreview();
    emit completeChanged();
}

void TextForm::fitSize()
{
    TextStyle style = textStyle();
    style.size = lastAcceptedSize;
    const int fitted = style.unwrappedSize(SceneEditor::current().canvasSize());
    const QSignalBlocker blocker(m_size);
    m_size->setValue(std::max(fitted, std::min(style.size, smallestFittedSize)));
}

// The backdrop marks the box in which the text wraps, in a grey that shows both dark and light text.
void TextForm::updatePreview()
{
    QImage image = textStyle().render(SceneEditor::current().canvasSize(), previewWidth);
    if (!image.isNull()) {
        QPainter painter(&image);
        painter.setCompositionMode(QPainter::CompositionMode_DestinationOver);
        painter.fillRect(image.rect(), Look::color("control"));
    }
    m_preview->setImage(image);
}

bool TextForm::isComplete() const
{
    return !m_text->toPlainText().trimmed().isEmpty();
}

QString TextForm::addTo(const SceneEditor& scene)
{
    const QString id = scene.unusedDeviceId("TextSource_" + QUuid::createUuid().toString() + '_');
    textStyle().store(scene.settings(id));
    lastAcceptedSize = m_size->value();
    return scene.graph()->addTextToGraph(id, uiText("LAB_SOURCE_KIND_TEXT")) ? id : QString();
}

bool TextForm::applyEdit()
{
    if (!m_changed) return true;
    if (!editedScene().find(editedId())) return false;
    DeviceSettingController& settings = editedScene().settings(editedId());
    const TextStyle before = TextStyle::load(settings);
    textStyle().store(settings);
    if (!editedScene().graph()->reloadText(editedId())) {
        before.store(settings);
        return false;
    }
    lastAcceptedSize = m_size->value();
    return true;
}

void TextForm::load(DeviceSettingController& settings, const GraphVideoSourceInfo&)
{
    m_sizeChosen = true;
    setTextStyle(TextStyle::load(settings));
}
