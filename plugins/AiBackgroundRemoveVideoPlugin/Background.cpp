#include "plugins/AiBackgroundRemoveVideoPlugin/Background.h"
#include "platform/settings/settings.h"
#include "plugins/AiBackgroundRemoveVideoPlugin/ModelFiles.h"
#include "video/chromakey/chromakey.h"
#include <QCryptographicHash>
#include <QImageReader>
#include <QPainter>
#include <QSet>
#include <qvxsdk/Source/Controller/QvxSourceController.h>

using namespace QVXSDK;

namespace {

constexpr const char* pictureKeys[] = {Matting::Picture, Matting::Plate1, Matting::Plate2};

// The plate has kept the pixels of the screen, and everything else is painted over.
bool showsScreen(const QImage& picture, const QImage& plate)
{
    constexpr int Step = 5;
    constexpr double LeastShare = 0.05;
    int count = 0, kept = 0;
    for (int y = 0; y < std::min(picture.height(), plate.height()); y += Step)
        for (int x = 0; x < std::min(picture.width(), plate.width()); x += Step, ++count)
            kept += (picture.pixel(x, y) & RGB_MASK) == (plate.pixel(x, y) & RGB_MASK);
    return kept > count * LeastShare;
}

// Tries it, beside all that the computer is doing at the moment. What is kept takes longer than the screen,
// so somebody stands in the picture.
bool canKeepQuality(const QImage& picture, std::chrono::duration<double> frameTime)
{
    constexpr double Reserve = 1.2; // the recording may not have begun
    constexpr int Frames = 5;
    const auto frameOf = [](QImage& image) {
        return vc::video::Frame{image.bits(), image.bytesPerLine(), image.width(), image.height(),
                                vc::video::Format::bgra};
    };
    const QImage source = picture.convertToFormat(QImage::Format_ARGB32);
    QImage plate = source;
    const vc::video::Frame plateFrame = frameOf(plate);
    const std::unique_ptr<CQorvChromaKeyVideoProcessor, void (*)(CQorvChromaKeyVideoProcessor*)> key(
        qvxCreateChromaKeyVideoProcessor(source.width(), source.height(), &plateFrame, 0),
        qvxDeleteChromaKeyVideoProcessor);
    QImage occupied = source;
    QPainter(&occupied).fillRect(source.width() / 4, 0, source.width() / 2, source.height(), Qt::gray);
    std::array<std::chrono::duration<double>, Frames> times{};
    for (auto& time : times) {
        QImage image = occupied;
        const vc::video::Frame frame = frameOf(image);
        const auto start = std::chrono::steady_clock::now();
        qvxChromaKeyVideoProcessorProcess(key.get(), &frame);
        time = std::chrono::steady_clock::now() - start;
    }
    std::ranges::sort(times);
    return times[Frames / 2] * Reserve < frameTime;
}

} // namespace

QString Background::folder()
{
    const QString path = ModelFiles::targetPath() + '/' + ModelFiles::Name;
    QDir().mkpath(path);
    return path;
}

Background::Fit Background::fitOf(const EffectValues& values, QSize sourceSize)
{
    const auto exists = [&](const char* key) { return QFileInfo(values[key].toString()).isFile(); };
    if (sourceSize.isEmpty() || !std::ranges::all_of(pictureKeys, exists)) return Missing;
    return QImageReader(values[Matting::Picture].toString(), "bmp").size() == sourceSize ? Usable : WrongSize;
}

QString Background::newName(const SourceBinding& source)
{
    constexpr int MaxIdLength = 80; // file systems limit a name to 255 bytes
    const QString place = source.root + '/' + source.sub + '/' + source.deviceId + '/' +
                          QString::number(QDateTime::currentMSecsSinceEpoch());
    const QByteArray hash = QCryptographicHash::hash(place.toUtf8(), QCryptographicHash::Sha1).toHex();
    const QString id = QString::fromStdString(vc::settings::segment(source.deviceId.toStdString()));
    return id.left(MaxIdLength) + '-' + QString::fromLatin1(hash.left(16));
}

QvxResult Background::capture(const SourceBinding::VideoController& camera, const QString& name,
                              std::chrono::duration<double> frameTime, Matting::Changes& result)
{
    const QString base = folder() + '/' + name;
    const QString picture = base + ".bmp", plate1 = base + "_01.bmp", plate2 = base + "_02.bmp";
    float minHue, maxHue, minSaturation, maxSaturation, minValue, maxValue;
    bool adjustHue;
    QvxResult code = camera.saveVideoMattingBackground(picture.toStdWString().c_str());
    if (code == SUCCESS)
        code = camera.updateChromaKeyBackground(picture.toStdWString().c_str(), plate1.toStdWString().c_str(),
                                                plate2.toStdWString().c_str(), minHue, maxHue, minSaturation,
                                                maxSaturation, minValue, maxValue, adjustHue);
    const QImage image(picture);
    if (code == SUCCESS && !showsScreen(image, QImage(plate1))) code = NoGreen;
    if (code != SUCCESS) {
        for (const QString& file : {picture, plate1, plate2}) QFile::remove(file);
        return code;
    }

    // Some room for noise, and none above for saturation and brightness.
    const auto lower = [](float limit) { return std::max(limit - 0.02f, 0.0f); };
    result = {{Matting::Mode, canKeepQuality(image, frameTime) ? Matting::Quality : Matting::Performance},
              {Matting::Picture, picture},
              {Matting::Plate1, plate1},
              {Matting::Plate2, plate2},
              {"HueAdjust", adjustHue},
              {"MinH", lower(minHue)},
              {"MinS", lower(minSaturation)},
              {"MinV", lower(minValue)},
              {"MaxH", std::min(maxHue + 0.04f, 1.0f)},
              {"MaxS", 1.0},
              {"MaxV", 1.0}};
    return SUCCESS;
}

void Background::removeUnused()
{
    QSet<QString> used;
    const vc::settings::Store& store = vc::settings::store();
    for (const std::string& key : store.all("Profile"))
        if (key.find(std::string("/") + Matting::Picture) != std::string::npos)
            used << QFileInfo(QString::fromStdString(store.get("Profile/" + key, ""))).fileName();
    for (const QFileInfo& file : QDir(folder()).entryInfoList({"*.bmp"}, QDir::Files))
        if (!used.contains(file.fileName())) QFile::remove(file.filePath());
}
