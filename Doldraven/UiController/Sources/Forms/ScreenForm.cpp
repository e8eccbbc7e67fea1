#include "Doldraven/UiController/Sources/Forms/ScreenForm.h"
#include "Doldraven/Manager/CGraphManager.h"
#include "Doldraven/Manager/Graph/CaptureTargets.h"
#include "Doldraven/Manager/SdkText.h"
#include "Doldraven/UiController/Sources/PanelWidgets.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "ui/Build.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include "ui/widgets/BYCombobox.h"
#include <QCheckBox>
#include <QGuiApplication>
#include <QScreen>
#include <QVBoxLayout>

using QVXSDK::Source::QvxScreenInfo;

namespace {

// Stored device ids have this spelling.
const QString idPrefix = QStringLiteral("MonitorCaputre_");

QString modelOf(const QvxScreenInfo& screen)
{
    return toQString(screen.mName);
}

QString nameOf(const QvxScreenInfo& screen)
{
    return uiText("LAB_SCREEN_NUMBER").arg(screen.mIndex + 1);
}

QSize sizeOf(const QvxScreenInfo& screen)
{
    return {screen.mResolution.mWidth, screen.mResolution.mHeight};
}

QString newDeviceId(const SceneEditor& scene, const QvxScreenInfo& screen)
{
    return scene.unusedDeviceId(idPrefix + modelOf(screen) + '_');
}

// Qt orders its screens differently, and two monitors may be of the same model, so match the connector's
// name.
QImage thumbnailOf(const QString& connector)
{
    const QList<QScreen*> candidates = QGuiApplication::screens();
    for (QScreen* candidate : candidates)
        if (candidates.size() == 1 || candidate->name() == connector)
            return candidate->grabWindow().toImage().scaled(PanelWidgets::largestPreview, Qt::KeepAspectRatio,
                                                            Qt::SmoothTransformation);
    return {};
}

} // namespace

ScreenForm::ScreenForm()
    : m_screenBox(new BYCombobox), m_hideCursor(new QCheckBox), m_thumbnail(new PictureLabel)
{
    m_screenBox->setObjectName("cbbScreen");
    m_screenBox->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    Build::addField(fields(), "LAB_SOURCE_KIND_SCREEN", m_screenBox);
    fields()->addWidget(m_thumbnail, 1);
    setFocusProxy(m_screenBox);

    m_hideCursor->setObjectName("cbHideCursor");
    m_hideCursor->setChecked(true);
    Texts::bind(m_hideCursor, "LAB_HIDE_MOUSE_POINTER");
    fields()->addWidget(m_hideCursor);

    // The thumbnails are taken now, before the dialog covers the screen.
    const CaptureTargets targets = CaptureTargets::listScreens();
    for (const QvxScreenInfo& screen : targets.screens) {
        m_screens << screen;
        m_thumbnails << thumbnailOf(targets.connectors.value(screen.mIndex));
        m_screenBox->addItem(
            QStringLiteral("%1 (%2, %3)")
                .arg(nameOf(screen), modelOf(screen), PanelWidgets::sizeText(sizeOf(screen))));
    }
    showThumbnail();
    connect(m_screenBox, &QComboBox::currentIndexChanged, this, &ScreenForm::showThumbnail);
    connect(m_screenBox, &QComboBox::currentIndexChanged, this, &SourceForm::completeChanged);
}

bool ScreenForm::isComplete() const
{
    return m_screenBox->currentIndex() >= 0;
}

QString ScreenForm::addTo(const SceneEditor& scene)
{
    const QvxScreenInfo& screen = chosenScreen();
    const QString id = newDeviceId(scene, screen);
    const bool added =
        scene.graph()->addMonitorToGraph(id, nameOf(screen), screen, m_hideCursor->isChecked(), m_forceSdr);
    return added ? id : QString();
}

bool ScreenForm::applyEdit()
{
    const bool hideCursor = m_hideCursor->isChecked();
    if (m_screenBox->currentIndex() == m_loadedIndex)
        return hideCursor == m_loadedHideCursor ||
               editedScene().graph()->setCursorHidden(editedId(), hideCursor);
    const QvxScreenInfo& screen = chosenScreen();
    const QString id = newDeviceId(editedScene(), screen);
    return editedScene().replace(editedId(), id, sizeOf(screen), [&](CGraphManager& graph) {
        return graph.updateMonitorToGraph(editedId(), id, nameOf(screen), screen, hideCursor, m_forceSdr);
    });
}

void ScreenForm::load(DeviceSettingController& settings, const GraphVideoSourceInfo& source)
{
    const QvxScreenInfo shown =
        CaptureTargets::listScreens().findScreen(settings.getMonitorName(), settings.getMonitorConnector());
    for (int i = 0; i < m_screens.size() && source.state() == SourceState::Open; ++i)
        if (m_screens[i].mIndex == shown.mIndex) m_loadedIndex = i;
    m_loadedHideCursor = settings.getHideCursor();
    m_forceSdr = settings.getForceSdr();

    m_screenBox->setCurrentIndex(m_loadedIndex);
    m_hideCursor->setChecked(m_loadedHideCursor);
}

const QvxScreenInfo& ScreenForm::chosenScreen() const
{
    return m_screens[m_screenBox->currentIndex()];
}

void ScreenForm::showThumbnail()
{
    m_thumbnail->setImage(m_thumbnails.value(m_screenBox->currentIndex()));
}
