// Draws an animated sticker on the faces that a camera sees.
#include "Doldraven/Interface/PluginIds.h"
#include "platform/paths/paths.h"
#include "plugins/FacialEffect/StickerFolder.h"
#include "plugins/frame/EffectPanel.h"
#include "plugins/frame/PictureTile.h"
#include "plugins/frame/VideoEffectPlugin.h"
#include <QDirIterator>
#include <qvxsdk/Source/Controller/QvxSourceController.h>

using namespace QVXSDK;
using VideoController = SourceBinding::VideoController;

namespace {

// The sticker's id; empty for none. It is stored as the path of its file, beside the two values that
// follow from it.
constexpr char chosenSticker[] = "JsonPath";
const EffectValue table[] = {{chosenSticker, "EffectIndex", QString()}};

const EffectDescription effect{PluginId::FacialEffects, "LAB_TAB_EFFECT", nullptr,
                               "FacialEffect",          nullptr,          table};

// Beside the groups of the effects, which share a source's face detection: each notes there whether it needs
// it, and the last one switches it off.
constexpr char neededByStickers[] = "FacialEffectsNeed", neededByBeautyEyes[] = "BeautyEyesNeed";

QvxResult setFaceDetection(const VideoController& camera, bool on, const QString& models = {})
{
    QvxFeature<Source::QvxFaceDetectionFeature> detection;
    const QvxResult result = camera.getFaceDetectionParam(detection);
    if (result != SUCCESS || detection.mEnabled == on) return result;
    detection.mEnabled = on;
    if (on) detection.mValue.mResourceFolder.setString(models.toStdWString().c_str());
    return camera.setFaceDetectionParam(detection);
}

QvxResult setSticker(const VideoController& camera, const QString& file)
{
    SourceBinding::VideoParam param;
    if (const QvxResult result = camera.getVideoProcessorParam(param); result != SUCCESS) return result;
    Source::Processor::Video::QvxVideoFaceStickerProcessor sticker;
    sticker.stickerFile.setString(file.toStdU16String().c_str());
    VideoEffectPlugin::put(param, sticker, !file.isEmpty());
    return camera.setVideoProcessorParam(param);
}

// The SDK refuses to switch detection off below a sticker.
QvxResult switchOff(const VideoController& camera, bool keepDetection)
{
    const QvxResult result = setSticker(camera, {});
    return result != SUCCESS || keepDetection ? result : setFaceDetection(camera, false);
}

QvxResult switchOn(const VideoController& camera, bool keepDetection, const QString& models,
                   const QString& file)
{
    QvxResult result = setFaceDetection(camera, true, models);
    if (result == SUCCESS) result = setSticker(camera, file);
    if (result != SUCCESS) std::ignore = switchOff(camera, keepDetection);
    return result;
}

bool holdsData(const QString& folder)
{
    QDirIterator files(folder, QDir::Files | QDir::Hidden, QDirIterator::Subdirectories);
    while (files.hasNext())
        if (QFileInfo(files.next()).size() > 0) return true;
    return false;
}

} // namespace

class Plugin : public VideoEffectPlugin {
    Q_OBJECT
    Q_PLUGIN_METADATA(IID IPluginInterface_iid)

public:
    Plugin() : VideoEffectPlugin(effect) {}

    // Only a tile can say which sticker.
    void setOnOff(bool) override {}

protected:
    void fillPanel(EffectPanel& panel) override
    {
        panel.hideRestoreButton();
        if (!holdsData(m_models)) {
            panel.addNote("LAB_EFFECT_DES");
            return;
        }
        QList<EffectPanel::Tile> tiles{
            {QString(), "LAB_NONE", QIcon(m_resources.filePath("OFFICIAL/none/ic_ar_none.svg"))}};
        for (const Sticker& sticker : m_stickers)
            tiles << EffectPanel::Tile{sticker.id, sticker.textId, QIcon(sticker.icon)};
        panel.addTiles(table[0], tiles, {120, 92}, {106, 80});
        // It is checked already if a sticker could not be started.
        connect(panel.findChild<PictureTile*>(chosenSticker + QStringLiteral("Tile")), &PictureTile::clicked,
                this, [this] {
                    if (hasFailed()) onValueEdited(chosenSticker, QString());
                });
    }

    void onValueEdited(const char* key, const QVariant& value) override
    {
        VideoEffectPlugin::onValueEdited(key, value);
        const Sticker* const sticker = chosen(values());
        sendAnalytics(true, 1, table[0].property, sticker ? int(sticker - m_stickers.data()) + 1 : 0);
    }

    // A sticker that is not installed stays stored, but counts as none.
    EffectValues read(const SettingsGroup& group) const override
    {
        EffectValues values(table);
        if (const Sticker* sticker = findSticker(m_stickers, group.get(chosenSticker, QString()));
            sticker && group.get("OnOff", false))
            values.set(chosenSticker, sticker->id);
        return values;
    }

    void store(const EffectValue&, const QVariant&) override
    {
        const auto group = valueGroup();
        if (!group) return;
        const Sticker* const sticker = chosen(values());
        group->set("OnOff", sticker != nullptr);
        group->set("ModelPath", sticker ? m_models : QString());
        group->set(chosenSticker, sticker ? sticker->file : QString());
    }

    void apply(const EffectValues& values) override
    {
        const auto record = source().settings("Video");
        if (!record) return;
        const Sticker* const sticker = chosen(values);
        // Not in the job: when it runs, the source may have been removed with its settings.
        const bool keepDetection = record->get(neededByBeautyEyes, false);
        const auto change = [keepDetection, models = m_models,
                             file = sticker ? sticker->file : QString()](const VideoController& camera) {
            return file.isEmpty() ? switchOff(camera, keepDetection)
                                  : switchOn(camera, keepDetection, models, file);
        };
        if (source().callVideo(change, this, reportResult()))
            record->set(neededByStickers, sticker != nullptr);
    }

private:
    const Sticker* chosen(const EffectValues& values) const
    {
        const auto found = std::ranges::find(m_stickers, values[chosenSticker].toString(), &Sticker::id);
        return found == m_stickers.end() ? nullptr : &*found;
    }

    const QDir m_resources{QString::fromStdString(vc::paths::program() / "EffectResource")};
    const QString m_models = m_resources.filePath("params");
    const QList<Sticker> m_stickers = installedStickers(m_resources.filePath("OFFICIAL"));
};

#include "Plugin.moc"
