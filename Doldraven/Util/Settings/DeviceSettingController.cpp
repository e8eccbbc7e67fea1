#include "Doldraven/Util/Settings/DeviceSettingController.h"

#include "Doldraven/Util/Settings/FillId.h"
#include "Doldraven/Util/Settings/Profiles.h"
#include "Doldraven/Util/Tool.h"
#include "platform/log/log.h"

namespace {

constexpr QLatin1String DEFAULT_AUDIO_GRAPH("DefaultAudioGraph");
constexpr QLatin1String VERTICAL_SUFFIX("_vertical");

SettingsGroup profileGroup(const QString& profile)
{
    return SettingsGroup("Profile").child(profile);
}

SettingsGroup sceneGroup(const QString& profile, const QString& graphId)
{
    const QString landscapeId =
        graphId.endsWith(VERTICAL_SUFFIX) ? graphId.chopped(VERTICAL_SUFFIX.size()) : "";
    return profileGroup(profile).child(landscapeId).child(graphId);
}

} // namespace

DeviceSettingController::DeviceSettingController(const QString& kind, const QString& profile,
                                                 const QString& graphId, const QString& childId)
    : m_strChildId(childId),
      m_graph(graphId == DEFAULT_AUDIO_GRAPH ? SettingsGroup("Global") : sceneGroup(profile, graphId)),
      m_kind((graphId == DEFAULT_AUDIO_GRAPH ? m_graph.child(graphId) : m_graph).child(kind)),
      m_source(ownGroup())
{
    if (kind != "Video") return;
    setIsFillModeItem(FillId::isCopy(childId));
    bool initialised = false;
    switchFillModeConfig(getParentFillMode(), initialised);
}

DeviceSettingController::PluginPath DeviceSettingController::pluginPath(const QString& profile,
                                                                        const QString& graphId)
{
    if (graphId == DEFAULT_AUDIO_GRAPH) return {"Global", graphId};
    const QString path = QString::fromStdString(sceneGroup(profile, graphId).path());
    return {path.section('/', 0, 0), path.section('/', 1)};
}

// ---- The source

// Accessors run for every mouse move of a drag, so they trace at the lowest type, which is off by default.
#define SETTING(Type, key, otherwise, getter, setter)                                                        \
    Type DeviceSettingController::getter() const                                                             \
    {                                                                                                        \
        VC_TRACE("DeviceSettingController::" #getter, 0);                                                    \
        return m_source.get(key, Type(otherwise));                                                           \
    }                                                                                                        \
    void DeviceSettingController::setter(const Type& value)                                                  \
    {                                                                                                        \
        VC_TRACE("DeviceSettingController::" #setter, 0);                                                    \
        m_source.set(key, value);                                                                            \
    }
#include "Doldraven/Util/Settings/SourceSettings.def"

QRectF DeviceSettingController::getPosition(QSize canvas) const
{
    const auto scale = [](int now, int stored) { return stored > 0 ? float(now) / float(stored) : 1.0f; };
    const QSize storedFor = getPositionCanvas();
    const float sx = scale(canvas.width(), storedFor.width());
    const float sy = scale(canvas.height(), storedFor.height());
    return {sx * m_source.get("Position_X", -1.0f), sy * m_source.get("Position_Y", -1.0f),
            sx * m_source.get("Position_Width", -1.0f), sy * m_source.get("Position_Height", -1.0f)};
}

void DeviceSettingController::setPosition(const QRectF& rect, QSize canvas)
{
    m_source.set("Position_X", rect.x());
    m_source.set("Position_Y", rect.y());
    m_source.set("Position_Width", rect.width());
    m_source.set("Position_Height", rect.height());
    m_source.set("Position_BaseOnW", canvas.width());
    m_source.set("Position_BaseOnH", canvas.height());
}

QSize DeviceSettingController::getPositionCanvas() const
{
    return {m_source.get("Position_BaseOnW", 1920), m_source.get("Position_BaseOnH", 1080)};
}

bool DeviceSettingController::getCropRange(int& top, int& left, int& right, int& bottom) const
{
    top = m_source.get("CropTop", 0);
    left = m_source.get("CropLeft", 0);
    right = m_source.get("CropRight", 0);
    bottom = m_source.get("CropBottom", 0);
    return true;
}

void DeviceSettingController::setCropRange(int top, int left, int right, int bottom)
{
    m_source.set("CropTop", top);
    m_source.set("CropLeft", left);
    m_source.set("CropRight", right);
    m_source.set("CropBottom", bottom);
}

QSize DeviceSettingController::getLastFps() const
{
    return {m_source.get("LastFps_Numerator", -1), m_source.get("LastFps_Denominator", -1)};
}

void DeviceSettingController::setLastFps(QSize fps)
{
    m_source.set("LastFps_Numerator", fps.width());
    m_source.set("LastFps_Denominator", fps.height());
}

QSize DeviceSettingController::getLastResolution() const
{
    return {m_source.get("LastResolutionW", -1), m_source.get("LastResolutionH", -1)};
}

void DeviceSettingController::setLastResolution(QSize resolution)
{
    m_source.set("LastResolutionW", resolution.width());
    m_source.set("LastResolutionH", resolution.height());
}

QColor DeviceSettingController::getTextSourceColor() const
{
    return {m_source.get("TextSourceColor_R", 255), m_source.get("TextSourceColor_G", 255),
            m_source.get("TextSourceColor_B", 255)};
}

void DeviceSettingController::setTextSourceColor(const QColor& color)
{
    m_source.set("TextSourceColor_R", color.red());
    m_source.set("TextSourceColor_G", color.green());
    m_source.set("TextSourceColor_B", color.blue());
}

bool DeviceSettingController::getIsEnableNoiseRemoval(int number) const
{
    const QString name = QString::number(number).rightJustified(4, '0');
    return m_source.group("NoiseRemoval").child(name).get("NoiseRemovalEnable", false);
}

void DeviceSettingController::copySettings(const SettingsGroup& from, const SettingsGroup& to,
                                           const QString& group)
{
    from.group(group.toStdString()).copyTo(to.group(group.toStdString()));
}

void DeviceSettingController::removeSetting()
{
    VC_TRACE("DeviceSettingController::removeSetting");
    if (m_strChildId.isEmpty()) return;
    ownGroup().clear();
    // Controllers are cached, so the same source may be added again through this one. Its values must not
    // go into a layout that the next start would not look at.
    m_source = ownGroup();
    m_nFillMode = FILL_MODE_OFF;
}

void DeviceSettingController::removeCurSetting()
{
    VC_LOG(Info, "DeviceSettingController::removeCurSetting %s", m_source.path().c_str());
    if (!m_strChildId.isEmpty()) m_source.clear();
}

// ---- Fill modes

int DeviceSettingController::getFillMode() const
{
    return m_source.get("FillMode", int(FILL_MODE_OFF));
}

void DeviceSettingController::setFillMode(int mode)
{
    m_source.set("FillMode", mode);
    m_nFillMode = mode;
}

bool DeviceSettingController::getIsFillModeItem() const
{
    return m_source.get("IsFillModeItem", false);
}

void DeviceSettingController::setIsFillModeItem(bool isItem)
{
    m_source.set("IsFillModeItem", isItem);
    m_bIsFillModeItem = isItem;
}

SettingsGroup DeviceSettingController::baseGroup() const
{
    return m_kind.child(withoutFillModeSuffix(m_strChildId));
}

int DeviceSettingController::getParentFillMode() const
{
    return baseGroup().get("FillMode", int(FILL_MODE_OFF));
}

// The path below the base source's group, or null when this source has no layout for the mode.
// "FileMode" is the stored spelling.
const char* DeviceSettingController::layoutPath(int mode) const
{
    switch (mode) {
    case FILL_MODE_FILL:
        return m_bIsFillModeItem ? nullptr : "FileMode/Fill";
    case FILL_MODE_BLUR:
        return m_bIsFillModeItem ? "FileMode/Blur" : "FileMode/Base_Blur";
    case FILL_MODE_TRIPLE:
        if (!m_bIsFillModeItem) return "FileMode/Base_Copy";
        if (FillId::isSecond(m_strChildId)) return "FileMode/Copy2";
        return FillId::isFirst(m_strChildId) ? "FileMode/Copy1" : "";
    default:
        return nullptr;
    }
}

void DeviceSettingController::switchFillModeConfig(int mode, bool& initialised)
{
    if (mode == m_nFillMode) return;
    ownGroup().set("FillMode", mode);
    m_nFillMode = mode;
    // The layout that is being left records the new mode too.
    if (!m_bIsFillModeItem) setFillMode(mode);

    if (mode == FILL_MODE_OFF) {
        m_source = ownGroup();
    } else if (const char* layout = layoutPath(mode)) {
        m_source = baseGroup().group(layout);
        if (m_source.keys().isEmpty()) {
            ownGroup().copyValuesTo(m_source);
            initialised = true;
        }
        setFillMode(mode);
    }
    VC_LOG(Info, "DeviceSettingController::switchFillModeConfig %d: %s", mode, m_source.path().c_str());
}

// ---- The graph

QString DeviceSettingController::getGraphSceneName() const
{
    return m_graph.get("SceneName", "");
}

void DeviceSettingController::setGraphSceneName(const QString& name)
{
    m_graph.set("SceneName", name);
}

void DeviceSettingController::setGraphOrder(int order)
{
    m_graph.set("Order", order);
}

void DeviceSettingController::setGraphResolution(QSize resolution)
{
    m_graph.set("Resolution", resolution);
}

void DeviceSettingController::setGraphFps(int fps)
{
    m_graph.set("Fps", fps);
}

int DeviceSettingController::getGraphDeviceTypeCount(const QString& kind) const
{
    return int(m_graph.child(kind).children().size());
}

// ---- Whole profiles and scenes

SceneInfoEntry DeviceSettingController::getProfileInfo(const QString& profile)
{
    SceneInfoEntry entry{.strProfile = profile};
    for (const QString& id : profileGroup(profile).children())
        if (id.contains('{') && id.contains('}') && !id.endsWith(VERTICAL_SUFFIX))
            entry.listSceneInfo << getSceneInfo(profile, id);
    return entry;
}

SceneSettingInfo DeviceSettingController::getSceneInfo(const QString& profile, const QString& sceneId)
{
    const SettingsGroup scene = sceneId == DEFAULT_AUDIO_GRAPH ? SettingsGroup("Global").child(sceneId)
                                                               : sceneGroup(profile, sceneId);
    return {sceneId, scene.get("Order", -1), scene.group("Video").children(),
            scene.group("Audio").children()};
}

void DeviceSettingController::deleteScene(const QString& profile, const QString& sceneId)
{
    VC_TRACE("DeviceSettingController::deleteScene");
    if (!profile.isEmpty() && !sceneId.isEmpty()) sceneGroup(profile, sceneId).clear();
}

bool DeviceSettingController::copyProfile(const QString& from, const QString& to)
{
    VC_TRACE("DeviceSettingController::copyProfile");
    if (!areDistinctProfileNames(from, to)) return false;
    profileGroup(from).copyTo(profileGroup(to));
    return true;
}

bool DeviceSettingController::editProfile(const QString& from, const QString& to)
{
    if (!copyProfile(from, to)) return false;
    deleteProfile(from);
    return true;
}

void DeviceSettingController::deleteProfile(const QString& profile)
{
    VC_TRACE("DeviceSettingController::deleteProfile");
    if (isValidProfileName(profile)) profileGroup(profile).clear();
}
