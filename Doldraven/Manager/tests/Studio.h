// A fixture that uses the managers as the main window does, with the real SDK, display and sound server.
#pragma once
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "Doldraven/Manager/Graph/SourceEvents.h"
#include "Doldraven/Manager/Output/EncoderChoice.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "tests/harness/media.h"
#include "tests/harness/sound.h"
#include "tests/ui/UiTest.h"
#include "ui/VideoSurface.h"
#include <QImage>
#include <QTemporaryDir>
#include <numeric>

class Studio : public testing::Test {
protected:
    static constexpr QSize Canvas{640, 360};
    static constexpr int Fps = 30;
    static constexpr QRgb Red = 0xff0000, Green = 0x00ff00, Blue = 0x0000ff, Black = 0;
    static constexpr QRgb Placeholder = 0x2d2d2d;

    void SetUp() override
    {
        settings->setCurrentProfile(testing::UnitTest::GetInstance()->current_test_info()->name());
        SettingsGroup("Global").remove("DefaultAudioGraph");
        DeviceManager::singleton()->init();
        ASSERT_TRUE(uitest::waitFor([] { return DeviceManager::singleton()->isInitFinished(); }));
        window.setFixedSize(Canvas.width(), Canvas.height() + 90);
        preview.resize(Canvas);
        uitest::show(window);
    }

    void TearDown() override
    {
        scenes->stopMainGraph();
        SdkGraph::waitForAll();
    }

    // Starts over from the stored settings. Returns the default audio graph's code.
    int start()
    {
        scenes->stopMainGraph();
        thumbnails.clear();
        int code = -1;
        scenes->startDefaultAudioGraph(&code);
        EXPECT_TRUE(scenes->startMainGraph(&preview, Canvas.width(), Canvas.height(), Fps, 2));
        return code;
    }

    CGraphManager& loadScene(const QString& id)
    {
        auto& thumbnail = thumbnails[id] = std::make_unique<VideoSurface>(&window);
        thumbnail->setGeometry(144 * int(thumbnails.size() - 1), Canvas.height(), 144, 81);
        thumbnail->show();
        EXPECT_TRUE(scenes->addGraph(id));
        CGraphManager& scene = *scenes->getGraph(id);
        EXPECT_TRUE(scene.createGraph(thumbnail.get(), Canvas.width(), Canvas.height(), Fps, false, 2, -1));
        EXPECT_EQ(scene.runGraph(true), 0);
        while (scene.restoreNextSource()) QCoreApplication::processEvents();
        return scene;
    }

    CGraphManager& loadScene(const QString& id, QRgb color)
    {
        CGraphManager& scene = loadScene(id);
        EXPECT_TRUE(scene.addImageToGraph("image", "Image", image(id, color)));
        return scene;
    }

    QString image(const QString& name, QRgb color, QSize size = Canvas) const
    {
        QImage image(size, QImage::Format_RGB32);
        image.fill(QColor(color));
        const QString path = folder.filePath(name + ".png");
        EXPECT_TRUE(image.save(path));
        return path;
    }

    static testing::AssertionResult shows(QWidget& widget, QPoint point, QRgb color)
    {
        QRgb seen = 0;
        if (uitest::waitFor([&] {
                return vc::harness::near(seen = uitest::grab(widget).pixel(point) & RGB_MASK, color);
            }))
            return testing::AssertionSuccess();
        return testing::AssertionFailure() << "the color is " << QColor(seen).name().toStdString();
    }

    void startRecording(const QString& path, bool vertical = false, int bitrate = 2000)
    {
        CGraphManager* const output = scenes->runOutputGraph(vertical);
        ASSERT_TRUE(output);
        const auto result = std::make_shared<std::optional<OutputResult>>();
        output->outputs().startRecord(path, {.mode = {output->canvasSize(), Fps}, .videoBitrate = bitrate},
                                      [result](const OutputResult& started) { *result = started; });
        ASSERT_TRUE(uitest::waitFor([&] { return result->has_value(); }));
        ASSERT_EQ((*result)->code, 0);
    }

    void stopRecording(bool vertical = false)
    {
        CGraphManager* const output = vertical ? scenes->getOutputGraphVertical() : scenes->getOutputGraph();
        output->outputs().stopRecord([](bool complete) { EXPECT_TRUE(complete); });
        ASSERT_TRUE(uitest::waitFor([&] { return output->outputs().isIdle(); }));
        output->deleteGraph();
    }

    // The peak level in dB of the tone in a recording, from `from` seconds on. It is the upper quartile of
    // short stretches, so that dropouts on a busy machine do not count.
    static double toneLevel(const vc::harness::Media& media, double from = 0)
    {
        constexpr std::size_t Stretch = 2400;
        const std::vector<float> samples = media.samples();
        std::vector<double> levels;
        for (auto i = std::size_t(from * media.audio().rate); i + Stretch <= samples.size(); i += Stretch) {
            const double energy = std::inner_product(&samples[i], &samples[i] + Stretch, &samples[i], 1e-12);
            levels.push_back(10 * std::log10(2 * energy / Stretch));
        }
        std::ranges::sort(levels);
        return levels.at(levels.size() * 3 / 4);
    }

    // The default audio graph's first source of a type.
    GraphAudioSourceInfo defaultAudio(GRAPH_SOURCE_TYPE type) const
    {
        for (const GraphAudioSourceInfo& source : scenes->getDefaultMicGraph()->audioSources())
            if (source.nSourceType == type) return source;
        return {};
    }

    // Waits until the meter of that source shows a tone with this peak level.
    testing::AssertionResult meterShows(GRAPH_SOURCE_TYPE type, double peakDb) const
    {
        constexpr double SineCrestDb = 3;
        double level = -999;
        QObject receiver;
        QObject::connect(SourceEvents::singleton(), &SourceEvents::audioLevels, &receiver,
                         [&](const QString&, const QString& deviceId, const QList<double>& levels) {
                             if (deviceId == defaultAudio(type).strDeviceId)
                                 level = levels.value(0) + SineCrestDb;
                         });
        if (uitest::waitFor([&] { return std::abs(level - peakDb) < 1; })) return testing::AssertionSuccess();
        return testing::AssertionFailure() << "the meter shows " << level << " dB";
    }

    GlobalSettingController* const settings = GlobalSettingController::getInstance();
    CSceneManager* const scenes = CSceneManager::singleton();
    vc::harness::Sound sound{vc::harness::Sound::around};
    QTemporaryDir folder;
    QWidget window;
    VideoSurface preview{&window};
    std::map<QString, std::unique_ptr<VideoSurface>> thumbnails;
};
