// All video effects on one camera: the maker's HDR box, whose frames are smaller than the canvas.
#include "Doldraven/Manager/Camera/Camera.h"
#include "Doldraven/Manager/Camera/CaptureRules.h"
#include "Doldraven/Manager/Device/DeviceController.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "Doldraven/Manager/Plugin/PluginHost.h"
#include "Doldraven/UiController/VideoEffects/VideoPluginCoordinator.h"
#include "Doldraven/mainwindow/tests/CameraWindow.h"
#include <QJsonObject>
#include <QPainter>
#include <QSlider>
#include <qvxsdk/qvxsdk.h>
#include <random>
#include <span>

using namespace journey;
using namespace uitest;
using namespace QVXSDK::Source;

namespace {

// Frames that can be numbered, and read again after every effect: large blocks before a green wall, one for
// each bit and a white one at the top.
struct NumberedFrame {
    static constexpr int Bits = 6, Count = 1 << Bits, Hidden = -1;
    static constexpr QSize Size{640, 360};

    static QPointF block(int bit)
    {
        return bit == Bits ? QPointF(0.5, 0.12) : QPointF(0.3 + 0.2 * (bit % 3), bit < 3 ? 0.35 : 0.65);
    }

    static QImage wall()
    {
        QImage picture(Size, QImage::Format_RGB32);
        picture.fill(0x2f9e44);
        return picture;
    }

    static QImage draw(int number)
    {
        QImage picture = wall();
        QPainter painter(&picture);
        painter.scale(Size.width(), Size.height());
        for (int bit = 0; bit <= Bits; ++bit) {
            const double height = bit == Bits ? 0.12 : 0.24;
            const QRectF area(block(bit) - QPointF(0.08, height / 2), QSizeF(0.16, height));
            painter.fillRect(area, QColor((number | Count) >> bit & 1 ? 0xf0f0f0 : 0x702020));
        }
        return picture;
    }

    static std::vector<int> read(const QString& file)
    {
        constexpr int width = 64, height = 36;
        const std::string pixels = vc::harness::outputOf(
            {"ffmpeg", "-v", "error", "-i", file.toStdString(), "-an", "-fps_mode", "passthrough", "-vf",
             "scale=64:36:flags=area,format=gray", "-f", "rawvideo", "-"});
        std::vector<int> numbers;
        for (std::size_t at = 0; at + width * height <= pixels.size(); at += width * height) {
            int number = 0;
            for (int bit = 0; bit <= Bits; ++bit) {
                const QPoint center = QPointF(block(bit).x() * width, block(bit).y() * height).toPoint();
                number |= (std::uint8_t(pixels[at + center.y() * width + center.x()]) > 128) << bit;
            }
            numbers.push_back(number & Count ? number % Count : Hidden);
        }
        return numbers;
    }
};

struct Loss {
    int missing = 0, total = 0;

    explicit Loss(std::span<const int> numbers)
    {
        for (std::size_t i = 1; i < numbers.size(); ++i) {
            if (numbers[i] == NumberedFrame::Hidden || numbers[i - 1] == NumberedFrame::Hidden) continue;
            const int step = (numbers[i] - numbers[i - 1] + NumberedFrame::Count) % NumberedFrame::Count;
            total += step;
            missing += std::max(step - 1, 0);
        }
    }
};

class AllEffects : public CameraWindow {
protected:
    static constexpr char Port[] = "8";

    void SetUp() override
    {
        id = plug(Port, "product=1364,formats=NV12:640x360@30+P010:640x360@30");
        film({NumberedFrame::wall()});
        bus.command("signal 8 640x360p30 hdr");
        require([&] { return scenes().getSourceFpsInfo(id).hdr; }, "the HDR signal");
        ASSERT_TRUE(scenes().setCaptureMode(id, {QVXSDK::VIDEO_FORMAT_P010, NumberedFrame::Size, {30, 1}}));
        ASSERT_EQ(opened(id).nVideoFormat, QVXSDK::VIDEO_FORMAT_P010);
        ASSERT_TRUE(SceneEditor::current().place(id, {{0, 0}, app.scene().canvasSize()}));
    }

    void film(const QList<QImage>& pictures)
    {
        const QString frames = folder.filePath("frames"), raw = folder.filePath("film");
        QFile file(frames);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        for (const QImage& picture : pictures)
            file.write(reinterpret_cast<const char*>(picture.constBits()), picture.sizeInBytes());
        file.close();
        vc::harness::outputOf({"ffmpeg", "-v", "error", "-y", "-f", "rawvideo", "-pix_fmt", "bgr0", "-s",
                               "640x360", "-i", frames.toStdString(), "-pix_fmt", "nv12", "-f", "rawvideo",
                               raw.toStdString()});
        bus.command("film " + std::string(Port) + " " + raw.toStdString());
    }

    // Waits until the plug-in has carried out a request by remote control.
    static void carryOut(const std::function<void(const VideoPluginCoordinator::RequestDone&)>& request)
    {
        std::optional<bool> result;
        request([&](bool success) { result = success; });
        require([&] { return result.has_value(); }, "background removal");
        EXPECT_TRUE(*result);
    }

    // By processor; tone mapping has none, and stands for the brightness that becomes white.
    std::map<int, bool> onCamera() const
    {
        SdkGraph::waitForAll();
        const auto* const camera =
            Camera::controller(app.scene().sdkGraph()->api(), app.scene().videoSources()[id].nSourceId);
        Processor::QvxVideoProcessorParam param;
        QVXSDK::QvxFeature<QVXSDK::Graph::HDR::QvxHDRToneMapping> toneMapping;
        EXPECT_EQ(camera->getVideoProcessorParam(param), QVXSDK::SUCCESS);
        EXPECT_EQ(camera->getHDR2SDR(toneMapping), QVXSDK::SUCCESS);
        std::map<int, bool> effects{{ToneMapping, toneMapping.mValue.mMaxLuminance < 3000}};
        for (const auto type : {Processor::ATANR, Processor::SUPER_RESOLUTION, Processor::FACE_STICKER,
                                Processor::PERSPECTIVE_TRANSFORM, Processor::CHROMA_KEY_BGRM})
            effects[type] = param.isProcessorEnabled(type);
        return effects;
    }

    static constexpr int ToneMapping = -1;
    QTemporaryDir folder;
    QString id;
};

TEST_F(AllEffects, AreSwitchedInRandomOrderWhileTheCameraIsRecorded)
{
    auto& coordinator = *VideoPluginCoordinator::singleton();
    const QString sceneId = app.scene().graphId(), removal = PluginId::BackgroundRemoval;
    const auto switchRemoval = [&](bool on) {
        carryOut([&](const auto& done) { coordinator.onEffectOnOff(removal, sceneId, id, on, done); });
    };
    carryOut([&](const auto& done) {
        coordinator.onEffectUpdateSetting(removal, sceneId, id, {{"captureImage", true}}, done);
    });
    switchRemoval(false);
    QList<QImage> numbers;
    for (int number = 0; number < NumberedFrame::Count; ++number) numbers << NumberedFrame::draw(number);
    film(numbers);

    constexpr std::size_t Undisturbed = 60; // frames
    startRecording(app);
    letRun(Undisturbed * 1000ms / 30);
    QWidget& dialog = open("Keystone Correction");
    click(dialog, "OnOffSwitch");
    click(dialog, "btnDoneForDetect");
    click(dialog, "OnOffSwitch");
    const struct {
        int type;
        const char* page;
        std::function<void(bool)> set;
    } effects[] = {
        {Processor::ATANR, "Video Details", [&](bool) { click(dialog, "NoiceReductionOnOffSwitch"); }},
        {Processor::SUPER_RESOLUTION, "Super Resolution",
         [&](bool) { click(dialog, "SuperResOnOffSwitch"); }},
        {Processor::PERSPECTIVE_TRANSFORM, "Keystone Correction",
         [&](bool) { click(dialog, "OnOffSwitch"); }},
        {Processor::FACE_STICKER, "Effects",
         [&](bool on) { click(dialog, on ? "JsonPathTilecrown" : "JsonPathTile"); }},
        {ToneMapping, "HDR Tone Mapping",
         [&](bool on) { find<QSlider>(dialog, "HdrToneMappingSlider").setValue(on ? 1000 : 3000); }},
        {Processor::CHROMA_KEY_BGRM, nullptr, switchRemoval},
    };
    std::map<int, bool> expected = onCamera();
    std::mt19937 random(1);
    for (int step = 0; step < (longForm ? 300 : 18); ++step) {
        // Each once, before chance decides.
        const auto& effect = effects[step < 6 ? step : random() % 6];
        if (effect.page) click(effectRow(dialog, effect.page));
        bool& on = expected[effect.type];
        on = !on;
        effect.set(on);
        ASSERT_EQ(onCamera(), expected) << "step " << step;
        if (step < 6 && effect.page) screenshot(dialog, QString("all-effects-%1").arg(step + 1));
        letRun(effect.type == Processor::CHROMA_KEY_BGRM && on ? 1500ms : 100ms);
    }
    click(dialog, "btnOk");
    stopRecording(app);

    const QString file = app.recordings().last();
    const std::vector<int> recorded = NumberedFrame::read(file);
    ASSERT_GT(recorded.size(), Undisturbed);
    const std::span<const int> numbered(recorded);
    const Loss before(numbered.first(Undisturbed)), during(numbered.subspan(Undisturbed));
    const vc::harness::Media media(file.toStdString());
    std::printf("%zu recorded frames, longest gap %.0f ms; of the camera's, %d of %d are missing before the "
                "switching and %d of %d during it; %zd are hidden while a background loads\n",
                recorded.size(), media.longestGap(media.video()) * 1000, before.missing, before.total,
                during.missing, during.total, std::ranges::count(recorded, NumberedFrame::Hidden));
    EXPECT_GT(during.total, 30);
    if (longForm) {
        EXPECT_LT(media.longestGap(media.video()), 1.5 / 30);
    }
}

} // namespace
