#include "Doldraven/UiController/Sources/Forms/ShareForm.h"
#include "Doldraven/Manager/CGraphManager.h"
#include "Doldraven/UiController/Sources/PanelWidgets.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "ui/AutoLogger.h"
#include "ui/Background.h"
#include "ui/Build.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include <QCheckBox>
#include <QPushButton>
#include <QVBoxLayout>

using namespace std::chrono_literals;
using vc::screen::ShareError;

ShareForm::ShareForm(Kind kind)
    : m_kind(kind), m_button(new QPushButton), m_thumbnail(new PictureLabel), m_hideCursor(new QCheckBox)
{
    const bool isScreen = kind == Kind::Screen;
    m_button->setObjectName("btnChooseShare");
    m_button->setAutoDefault(false);
    Look::setClass(m_button, "normalBtn");
    Texts::bind(m_button, isScreen ? "LAB_SHARE_CHOOSE_SCREEN" : "LAB_SHARE_CHOOSE_WINDOW");
    Build::addField(fields(), isScreen ? "LAB_SOURCE_KIND_SCREEN" : "LAB_SOURCE_KIND_WINDOW", m_button);
    m_message = Build::addText(fields(), "rowInfo", "LAB_SHARE_HINT", "labelShareMessage");
    fields()->addWidget(m_thumbnail, 1);
    setFocusProxy(m_button);

    m_hideCursor->setObjectName("cbHideCursor");
    m_hideCursor->setChecked(true);
    m_hideCursor->setVisible(isScreen);
    Texts::bind(m_hideCursor, "LAB_HIDE_MOUSE_POINTER");
    fields()->addWidget(m_hideCursor);

    connect(m_button, &QPushButton::clicked, this, &ShareForm::choose);
    connect(ScreenShares::singleton(), &ScreenShares::changed, this, [this] {
        if (m_share && m_share->ended()) showShare(nullptr);
    });
    // Desktops start their portal when it is first used, which can take seconds.
    std::ignore = QtConcurrent::run(&vc::screen::portal);
}

void ShareForm::choose()
{
    m_request.reset(); // the user may have lost sight of the first chooser
    setMessage("LAB_SHARE_ASKING", false);
    const auto answer = [this](const ScreenShares::Share& share, ShareError error) {
        m_request.reset();
        if (share)
            showShare(share);
        else if (error == ShareError::Refused && m_share)
            setMessage("LAB_SHARE_HINT", false); // the previous choice stays
        else if (error == ShareError::Refused)
            setMessage("LAB_SHARE_REFUSED", true);
        else
            explainFailure();
    };
    m_request = ScreenShares::singleton()->choose(m_kind, window()->winId(), this, answer);
}

void ShareForm::explainFailure()
{
    // The call may wait for the session bus.
    Background::later(&vc::screen::portal, this, [this](vc::screen::Portal portal) {
        setMessage(portal == vc::screen::Portal::Missing ? "LAB_SHARE_MISSING"
                   : m_kind == Kind::Screen              ? "LAB_SHARE_SCREEN_FAILED"
                                                         : "LAB_SHARE_WINDOW_FAILED",
                   true);
    });
}

void ShareForm::showShare(const ScreenShares::Share& share)
{
    m_capture.reset();
    m_share = share;
    showFrame({});
    setMessage(share ? "LAB_SHARE_HINT" : "LAB_SHARE_REFUSED", !share);
    if (!share) return;
    const auto target = m_kind == Kind::Screen ? vc::screen::monitorAt(share->monitor())
                                               : vc::screen::windowWith(share->window());
    const auto onFrame = [this](const vc::screen::Frame& frame) {
        QMetaObject::invokeMethod(
            this,
            [this, image = PanelWidgets::thumbnailOf(frame)] {
                if (m_capture) showFrame(image);
                m_capture.reset();
            },
            Qt::QueuedConnection);
    };
    try {
        m_capture = std::make_unique<vc::screen::Capture>(target, 100ms,
                                                          vc::screen::Capture::Listener{.frame = onFrame});
    } catch (const std::exception& error) {
        UI_LOG(Error) << "Cannot show what the desktop shares:" << error.what();
        showShare(nullptr);
    }
}

void ShareForm::showFrame(const QImage& frame)
{
    m_hasFrame = !frame.isNull();
    m_thumbnail->setImage(frame);
    emit completeChanged();
}

void ShareForm::setMessage(const char* textId, bool isError)
{
    Look::setClass(m_message, isError ? "errorLabel" : "rowInfo");
    Texts::bind(m_message, textId);
}

// The desktop does not say what a window is called.
QString ShareForm::sourceName() const
{
    return uiText(m_kind == Kind::Screen ? "LAB_SOURCE_KIND_SCREEN" : "LAB_SOURCE_KIND_WINDOW");
}

QString ShareForm::newDeviceId(const SceneEditor& scene) const
{
    return scene.unusedDeviceId(m_kind == Kind::Screen ? "MonitorCaputre_Shared_" : "WindowCapture_Shared_");
}

QString ShareForm::addTo(const SceneEditor& scene)
{
    const QString id = newDeviceId(scene);
    CGraphManager& graph = *scene.graph();
    const bool added = m_kind == Kind::Screen
                           ? graph.addMonitorToGraph(id, sourceName(), ScreenShares::screenOf(m_share),
                                                     m_hideCursor->isChecked(), m_forceSdr)
                           : graph.addWindowToGraph(id, sourceName(), ScreenShares::windowOf(m_share));
    return added ? id : QString();
}

bool ShareForm::applyEdit()
{
    const bool hideCursor = m_hideCursor->isChecked();
    if (m_share == m_loadedShare && hideCursor == m_loadedHideCursor) return true;
    const QString id = newDeviceId(editedScene());
    if (m_kind == Kind::Window) {
        const CaptureTargets::Window window = ScreenShares::windowOf(m_share);
        return editedScene().replace(
            editedId(), id, {window.mWidth, window.mHeight}, [&](CGraphManager& graph) {
                return graph.updateWindowToGraph(editedId(), id, sourceName(), window);
            });
    }
    const CaptureTargets::Screen screen = ScreenShares::screenOf(m_share);
    const QSize size(screen.mResolution.mWidth, screen.mResolution.mHeight);
    return editedScene().replace(editedId(), id, size, [&](CGraphManager& graph) {
        return graph.updateMonitorToGraph(editedId(), id, sourceName(), screen, hideCursor, m_forceSdr);
    });
}

void ShareForm::load(DeviceSettingController& settings, const GraphVideoSourceInfo&)
{
    m_loadedShare = ScreenShares::singleton()->get(ScreenShares::idOf(settings));
    m_loadedHideCursor = settings.getHideCursor();
    m_forceSdr = settings.getForceSdr();
    m_hideCursor->setChecked(m_loadedHideCursor);
    if (m_loadedShare) showShare(m_loadedShare);
}
