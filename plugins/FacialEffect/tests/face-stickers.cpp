// The stickers as a viewer gets them: the camera films a portrait, a tile is clicked, and the recording is
// judged. With FACE_PICTURES set to a folder, the judged frames are saved there.
#include "Doldraven/Interface/PluginIds.h"
#include "plugins/FacialEffect/StickerFolder.h"
#include "plugins/tests/CameraStudio.h"
#include "tests/harness/portrait.h"
#include <qvxsdk/qvxsdk.h>

namespace astronaut = vc::harness::portrait;
using vc::harness::Picture;

namespace {

// Counts the jobs for a graph.
struct CountingGraph final : IPluginGraph {
    explicit CountingGraph(const PluginGraph& graph) : graph(graph.lock()) {}
    QvxGraph& api() override { return graph->api(); }
    void post(std::function<void(QvxGraph&)> job) override
    {
        ++posts;
        graph->post(std::move(job));
    }
    const std::shared_ptr<IPluginGraph> graph;
    int posts = 0;
};

class FaceStickers : public CameraStudio {
protected:
    void choose(const char* sticker) const
    {
        operate({("JsonPathTile" + std::string(sticker)).c_str()});
        SdkGraph::waitForAll();
        QCoreApplication::processEvents();
    }

    bool isChosen(const char* sticker) const
    {
        return uitest::find<QAbstractButton>(page, QString("JsonPathTile") + sticker).isChecked();
    }

    // The models take a while to load.
    bool recordingShows(const char* name, const std::function<bool(const Picture&)>& expected)
    {
        for (int attempt = 0; attempt < 10; ++attempt) {
            const Picture picture = recordScene().picture(0.4);
            if (const QString pictures = qEnvironmentVariable("FACE_PICTURES"); !pictures.isEmpty())
                QImage(picture.bgra.data(), int(picture.width), int(picture.height), QImage::Format_RGB32)
                    .save(pictures + '/' + name + ".png");
            if (expected(picture)) return true;
        }
        return false;
    }

    bool isDetecting() const
    {
        const auto* camera = dynamic_cast<const QVXSDK::Source::Controller::QvxVideoSourceController*>(
            scene->sdkGraph()->api().getSourceController(record().nSourceId));
        QVXSDK::QvxFeature<QVXSDK::Source::QvxFaceDetectionFeature> detection;
        EXPECT_EQ(camera->getFaceDetectionParam(detection), QVXSDK::SUCCESS);
        return detection.mEnabled;
    }

    SettingsGroup stored() const
    {
        const auto [root, sub] = DeviceSettingController::pluginPath(settings->getCurrentProfile(), SceneId);
        return SettingsGroup(root.toStdString()).group(sub.toStdString()).group("Video").child(deviceId);
    }
};

TEST_F(FaceStickers, SitOnTheFace)
{
    constexpr double Scale = 640 / astronaut::width;
    constexpr int Headroom = 40; // for the ears
    constexpr int noseX = int(astronaut::noseTip.x * Scale),
                  noseY = int(astronaut::noseTip.y * Scale) + Headroom;
    film({"-f", "lavfi", "-i",
          QString("movie=%1,crop=512:288:0:0,scale=640:360,pad=640:400:0:%2:gray,crop=640:360:0:0")
              .arg(astronaut::file)
              .arg(Headroom)
              .toStdString()});
    const auto catNose = [](const Picture& p) {
        return vc::harness::near(p.colour(noseX + 2, noseY + 1), 0xff8fae, 40);
    };
    const auto ruby = [](const Picture& p) { // on the forehead's middle
        int count = 0;
        for (int y = 0; y < noseY; ++y)
            for (int x = noseX - 40; x < noseX + 40; ++x)
                count += vc::harness::near(p.colour(unsigned(x), unsigned(y)), 0xe5354f, 30);
        return count > 10;
    };

    bindCamera(PluginId::FacialEffects);
    choose("cat");
    EXPECT_TRUE(recordingShows("cat", catNose));
    choose("crown");
    const auto onlyCrown = [&](const Picture& p) { return ruby(p) && !catNose(p); };
    EXPECT_TRUE(recordingShows("crown", onlyCrown));
    uitest::screenshot(page, "effect-stickers");

    ASSERT_TRUE(scene->removeDeviceFromGraph(deviceId, false, false));
    ASSERT_TRUE(scene->addDeviceToGraph(deviceId));
    uitest::require([&] { return record().nSourceId >= 0 && !record().bOpening; },
                    "the camera to open again");
    EXPECT_FALSE(isDetecting());
    bindCamera(PluginId::FacialEffects);
    EXPECT_TRUE(recordingShows("crown-again", onlyCrown));

    choose("");
    EXPECT_TRUE(recordingShows("none", [&](const Picture& p) { return !ruby(p) && !catNose(p); }));
}

TEST_F(FaceStickers, TheChoiceIsStoredAndOnlyClicksChangeIt)
{
    const SettingsGroup effect = stored().group("FacialEffect");
    const auto storedFile = [&] { return effect.get("JsonPath", "-"); };
    bindCamera(PluginId::FacialEffects);
    EXPECT_TRUE(isChosen(""));
    choose("crown");
    EXPECT_TRUE(effect.get("OnOff", false));
    EXPECT_EQ(storedFile(),
              QDir::cleanPath(pluginFolder() + "/../EffectResource/OFFICIAL/crown/crown.effect"));
    EXPECT_TRUE(effect.get("ModelPath", "").endsWith("/EffectResource/params"));
    const QStringList clicks{"FacialEffect EffectIndex on 2"};
    EXPECT_EQ(analytics.events, clicks);

    const struct {
        const char* file;
        const char* shown;
    } files[] = {{"/another/installation/OFFICIAL/cat/cat.effect", "cat"},
                 {"/EffectResource/OFFICIAL/cat/crown.effect", ""},
                 {"", ""}};
    for (const auto& test : files) {
        effect.set("JsonPath", test.file);
        bindCamera(PluginId::FacialEffects);
        EXPECT_TRUE(isChosen(test.shown)) << test.file;
        EXPECT_EQ(storedFile(), test.file);
    }
    EXPECT_EQ(analytics.events, clicks);
}

TEST_F(FaceStickers, ShareTheFaceDetection)
{
    bindCamera(PluginId::FacialEffects);
    EXPECT_FALSE(isDetecting());
    for (const bool alsoNeededByEyes : {false, true}) {
        choose("shy");
        EXPECT_TRUE(isDetecting());
        EXPECT_TRUE(stored().get("FacialEffectsNeed", false));
        stored().set("BeautyEyesNeed", alsoNeededByEyes);
        choose("");
        EXPECT_EQ(isDetecting(), alsoNeededByEyes);
        EXPECT_FALSE(stored().get("FacialEffectsNeed", true));
    }
}

TEST_F(FaceStickers, LeaveNothingOfARemovedSceneBehind)
{
    bindCamera(PluginId::FacialEffects);
    EXPECT_EQ(scenesAfterRemovalDuring([&] { operate({"JsonPathTilecat"}); }), QStringList());
}

TEST_F(FaceStickers, OneThatFailsIsShownAsOffAndTriedAgainByAnotherClick)
{
    const auto graph = std::make_shared<CountingGraph>(scene->sdkGraph());
    constexpr int Unknown = 1000;
    for (const int sourceId : {Unknown, record().nSourceId}) {
        bind(PluginId::FacialEffects, graph, deviceId, sourceId, SceneId);
        const bool fails = sourceId == Unknown;
        choose("cat");
        const auto isShownAsFailed = [&] {
            return isChosen("") && uitest::visibleText(page).contains("could not be started");
        };
        EXPECT_EQ(isShownAsFailed(), fails);
        EXPECT_EQ(isChosen("cat"), !fails);
        const int before = graph->posts;
        choose("cat");
        EXPECT_EQ(graph->posts - before, fails);
        EXPECT_EQ(isShownAsFailed(), fails);
    }
    bind(PluginId::FacialEffects, graph, deviceId, Unknown, SceneId);
    choose("cat");
    choose("");
    EXPECT_FALSE(stored().group("FacialEffect").get("OnOff", true));
    EXPECT_FALSE(uitest::visibleText(page).contains("could not be started"));
}

TEST(StickerFolder, ListsWhatCanBeUsed)
{
    const QTemporaryDir temporary;
    const QDir folder(temporary.path());
    const struct {
        const char* id;
        const char* index;
    } folders[] = {
        {"b",
         R"({"effect": {"effect-file": "b.effect", "icon": "b.png", "name-term": "LAB_EFFECT_MODEL_HAT"}})"},
        {"A", R"({"effect": {"effect-file": "a.effect", "name": "Moustache", "name-term": "LAB_UNKNOWN"}})"},
        {"no-file", R"({"effect": {"name": "Moustache"}})"},
        {"damaged", "{"},
        {"none", nullptr},
    };
    for (const auto& test : folders) {
        ASSERT_TRUE(folder.mkpath(test.id));
        QFile index(folder.filePath(QString(test.id) + "/index.json"));
        if (!test.index) continue;
        ASSERT_TRUE(index.open(QIODevice::WriteOnly));
        index.write(test.index);
    }
    const QList<Sticker> stickers = installedStickers(folder);
    ASSERT_EQ(stickers.size(), 2);
    EXPECT_EQ(stickers[0].textId, "Moustache");
    EXPECT_EQ(stickers[1].textId, "LAB_EFFECT_MODEL_HAT");
    EXPECT_EQ(stickers[1].icon, folder.filePath("b/b.png"));
}

} // namespace
