#include "plugins/AiBackgroundRemoveVideoPlugin/BackgroundCapture.h"
#include "plugins/AiBackgroundRemoveVideoPlugin/Background.h"

using namespace QVXSDK;

namespace {

std::chrono::duration<double> frameTimeOf(const SourceBinding& source)
{
    const auto record = source.settings("Video");
    const int frames = record ? record->get("LastFps_Numerator", 0) : 0;
    const int seconds = record ? record->get("LastFps_Denominator", 0) : 0;
    return std::chrono::duration<double>(frames > 0 && seconds > 0 ? double(seconds) / frames : 1 / 30.);
}

} // namespace

QString BackgroundCapture::placeOf(const SourceBinding& source)
{
    return source.root + '/' + source.sub + '/' + source.deviceId;
}

void BackgroundCapture::start(const SourceBinding& source, QWidget* preview, int seconds, const Done& done)
{
    QList<Done>& waiting = m_waiting[placeOf(source)];
    waiting << done;
    if (waiting.size() > 1) return;
    m_failures.remove(placeOf(source));

    if (preview && preview->isVisible() && !m_countDown)
        m_countDown = new CountDown(preview, seconds, [this, source](bool isComplete) {
            isComplete ? takePicture(source) : finish(source, false);
        });
    else
        takePicture(source);
    emit changed();
}

void BackgroundCapture::takePicture(const SourceBinding& source)
{
    const auto found = std::make_shared<Matting::Changes>();
    const auto use = [this, source, found](QvxResult result) {
        if (result == SUCCESS)
            return m_use(source, *found, [this, source](bool success) {
                finish(source, success);
                if (m_waiting.isEmpty()) Background::removeUnused();
            });
        m_failures[placeOf(source)] = result;
        finish(source, false);
    };
    const bool isSent = source.callVideo(
        [found, name = Background::newName(source),
         frameTime = frameTimeOf(source)](const SourceBinding::VideoController& camera) {
            return Background::capture(camera, name, frameTime, *found);
        },
        this, use);
    if (!isSent) use(FAILED);
}

void BackgroundCapture::finish(const SourceBinding& source, bool success)
{
    const QList<Done> waiting = m_waiting.take(placeOf(source));
    for (const Done& done : waiting)
        if (done) done(success);
    emit changed();
}
