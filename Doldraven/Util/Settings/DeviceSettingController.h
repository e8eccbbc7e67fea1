// The stored settings of one source of one graph in one profile, and of that graph itself.
//
//   DeviceSettingController* source = deviceManager->getDeviceSetting("Video", id, profile, graphId);
//   source->setPosition(rect, canvas);
//
// Layout of the store; the profile and every id are one level each, whatever characters they hold:
//
//   Profile/<profile>/<graph>/<Video|Audio>/<source>                    a scene
//   Profile/<profile>/<graph>/<graph>_vertical/<Video|Audio>/<source>   its vertical twin
//   Global/DefaultAudioGraph/Audio/<source>                             shared by all profiles
//   …/<source>/FileMode/<layout>                                        while a fill mode is on
//
// Single-value accessors are rows of SourceSettings.def. A controller caches no values, only the fill mode
// that it is switched to. GUI thread only; the static functions may be called from any thread.
#pragma once
#include "ui/SettingsGroup.h"
#include <QColor>
#include <QList>
#include <QRectF>

struct SceneSettingInfo {
    QString strSceneId;
    int nOrder = -1;
    // Child ids in alphabetical order; each source's getOrder() gives the stacking order.
    QStringList listVideoId;
    QStringList listAudioId;
};

struct SceneInfoEntry {
    QString strProfile;
    // Not sorted by nOrder.
    QList<SceneSettingInfo> listSceneInfo;
};

// How a video source fills the vertical output.
enum FillMode { FILL_MODE_OFF = 0, FILL_MODE_FILL = 1, FILL_MODE_BLUR = 2, FILL_MODE_TRIPLE = 3 };

class DeviceSettingController {
public:
    // kind is "Video" or "Audio". With an empty kind and child id the controller serves the graph itself.
    // Constructing a video controller stores a key, so the source is listed in its scene from then on.
    DeviceSettingController(const QString& kind, const QString& profile, const QString& graphId,
                            const QString& childId);

    // Where plug-ins keep their values for the sources of a graph; see IPluginInterface.
    struct PluginPath {
        QString root, sub;
    };
    static PluginPath pluginPath(const QString& profile, const QString& graphId);

    // ---- The source

#define SETTING(Type, key, otherwise, getter, setter)                                                        \
    Type getter() const;                                                                                     \
    void setter(const Type& value);
#include "Doldraven/Util/Settings/SourceSettings.def"

    // The rectangle is rescaled when it was stored for another canvas. All four values are negative when
    // none is stored.
    QRectF getPosition(QSize canvas) const;
    void setPosition(const QRectF& rect, QSize canvas);
    QSize getPositionCanvas() const; // the canvas that the rectangle was stored for
    // Always returns true.
    bool getCropRange(int& top, int& left, int& right, int& bottom) const;
    void setCropRange(int top, int left, int right, int bottom);
    // The width is the numerator and the height the denominator; (-1, -1) when none is stored.
    QSize getLastFps() const;
    void setLastFps(QSize fps);
    QSize getLastResolution() const;
    void setLastResolution(QSize resolution);
    // Always opaque.
    QColor getTextSourceColor() const;
    void setTextSourceColor(const QColor& color);
    // Written by the noise-suppression plug-in, for each of its settings numbers.
    bool getIsEnableNoiseRemoval(int number) const;

    // The group that the accessors above use: the source's own, or the layout of its fill mode.
    SettingsGroup getSetting() const
    {
        return m_source;
    }
    // The source's own group. It also holds the effects, whatever the fill mode is.
    SettingsGroup ownGroup() const
    {
        return m_kind.child(m_strChildId);
    }
    // Copies `group` (everything, when it is empty) from one source over what the other holds.
    static void copySettings(const SettingsGroup& from, const SettingsGroup& to, const QString& group = {});
    // Removes the source with its layouts and effects.
    void removeSetting();
    // Empties getSetting() only.
    void removeCurSetting();

    // ---- Fill modes. Companion items have the base source's id plus "_FillMode", "_FillMode1" or
    // "_FillMode2".

    int getFillMode() const;
    void setFillMode(int mode);
    bool getIsFillModeItem() const;
    void setIsFillModeItem(bool isItem);
    // The mode stored for the base source.
    int getParentFillMode() const;
    // Moves the accessors to the layout of a FillMode. A layout that is used for the first time starts as a
    // copy of the source's own values; only then is `initialised` set, to true.
    void switchFillModeConfig(int mode, bool& initialised);

    // ---- The graph

    QString getGraphSceneName() const;
    void setGraphSceneName(const QString& name);
    void setGraphOrder(int order);
    void setGraphResolution(QSize resolution);
    void setGraphFps(int fps);
    // The number of stored sources of a kind. For the default audio graph, use
    // GlobalSettingController::getChildGroupCount instead.
    int getGraphDeviceTypeCount(const QString& kind) const;

    // ---- Whole profiles and scenes

    // The user's scenes (ids in braces), without their vertical twins.
    static SceneInfoEntry getProfileInfo(const QString& profile);
    // Any graph of the profile, also a vertical twin.
    static SceneSettingInfo getSceneInfo(const QString& profile, const QString& sceneId);
    // Deleting a landscape scene deletes its twin too.
    static void deleteScene(const QString& profile, const QString& sceneId);

    // These do nothing, and the first two return false, for empty, reserved or equal names.
    static bool copyProfile(const QString& from, const QString& to);
    static bool editProfile(const QString& from, const QString& to);
    static void deleteProfile(const QString& profile);

private:
    SettingsGroup baseGroup() const;
    const char* layoutPath(int mode) const;

    const QString m_strChildId;
    const SettingsGroup m_graph;
    const SettingsGroup m_kind;
    SettingsGroup m_source;
    bool m_bIsFillModeItem = false;
    int m_nFillMode = FILL_MODE_OFF;
};
