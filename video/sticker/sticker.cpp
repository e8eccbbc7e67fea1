#include "video/sticker/sticker.h"
#include <charconv>
#include <cmath>
#include <random>

namespace vc::video {
namespace {

FaceRecord::Point pointOf(const Origin& origin, const Frame& frame, const FaceRecord* face)
{
    if (origin.landmark && face) return face->landmarks[*origin.landmark];
    return {frame.width * origin.halvesX / 2, frame.height * origin.halvesY / 2};
}

// From `from` up to, but not including, `to`.
int64_t randomBetween(int64_t from, int64_t to)
{
    if (from == to) return from;
    std::random_device random;
    const int64_t distance = std::uniform_int_distribution<int64_t>(0, std::abs(to - from) - 1)(random);
    return from < to ? from + distance : from - distance;
}

} // namespace

Origin Origin::parse(std::string_view text)
{
    static constexpr std::pair<std::string_view, Origin> named[] = {
        {"top-left", {0, 0}},    {"top-center", {1, 0}},    {"top-right", {2, 0}},
        {"bottom-left", {0, 2}}, {"bottom-center", {1, 2}}, {"center-center", {1, 1}}};
    for (const auto& [name, origin] : named)
        if (name == text) return origin;
    if (!text.starts_with("flm")) return {2, 2};
    int index = -1;
    std::from_chars(text.data() + 3, text.data() + text.size(), index);
    return index >= 0 && index < 68 ? Origin{.landmark = index} : Origin{};
}

Sticker::Sticker(const StickerDescription& description, Animation animation)
    : description_(description), animation_(std::move(animation))
{
    for (Animation::Image& image : animation_.frames) premultiply(image.pixels);
}

int Sticker::draw(const Frame& frame, const Scene& scene)
{
    if (completed_) return 0;
    if (scene.faces.empty() && (description_.onFaces || description_.origin.landmark)) {
        nextSwitch_.reset();
        return 0;
    }
    // Not at construction: a sticker can be added before the size and rate of the video are known.
    if (frame.width != width_ || frame.height != height_) layOut(frame, scene);

    int completions = advanceAnimation(scene.seconds);
    if (description_.onFaces)
        for (const FaceRecord& face : scene.faces) drawAt(frame, &face, false);
    else
        drawAt(frame, scene.faces.empty() ? nullptr : &scene.faces[0], scene.sideways);

    x_.offset += x_.step;
    y_.offset += y_.step;
    completions += (x_.step || y_.step) && x_.hasArrived() && y_.hasArrived();
    completions += frameLimit_ && ++framesDrawn_ > frameLimit_;
    completed_ = completions > 0;
    return completions;
}

void Sticker::layOut(const Frame& frame, const Scene& scene)
{
    const StickerDescription& d = description_;
    width_ = frame.width;
    height_ = frame.height;
    frameLimit_ = int64_t(scene.frameRate * d.milliseconds / 1000);

    const FaceRecord* const face = scene.faces.empty() ? nullptr : &scene.faces[0];
    const FaceRecord::Point start = pointOf(d.origin, frame, face);
    const FaceRecord::Point end = pointOf(d.targetOrigin.value_or(d.origin), frame, face);
    const auto trackOf = [&](const StickerDescription::Axis& axis, int size, int64_t from, int64_t to) {
        const auto scaled = [&](int64_t value) {
            return d.x.reference && d.y.reference ? value * size / axis.reference : value;
        };
        Track track{randomBetween(scaled(axis.offset), scaled(axis.range.value_or(axis.offset))),
                    scaled(axis.size)};
        if (d.targetOrigin && axis.target) {
            track.step = (to + *axis.target - from - axis.offset) / std::max<int64_t>(frameLimit_, 1);
            track.target = to + *axis.target - (d.origin.landmark ? 0 : from);
        }
        return track;
    };
    x_ = trackOf(d.x, frame.width, start.x, end.x);
    y_ = trackOf(d.y, frame.height, start.y, end.y);
}

bool Sticker::advanceAnimation(double now)
{
    const double delay = animation_.frames[current_].delay;
    // After a jump of the timestamps, restart the timing instead of freezing or racing to catch up.
    if (!nextSwitch_ || now < *nextSwitch_ - delay - 1) nextSwitch_ = now + delay;
    if (now <= *nextSwitch_) return false;
    if (now > *nextSwitch_ + 1) nextSwitch_ = now;

    if (current_ + 1 == animation_.frames.size() && !description_.repeat) return true;
    current_ = (current_ + 1) % animation_.frames.size();
    *nextSwitch_ += animation_.frames[current_].delay;
    return false;
}

void Sticker::drawAt(const Frame& frame, const FaceRecord* face, bool sideways) const
{
    double faceWidth = 1, madeFor = 1;
    if (description_.origin.landmark && description_.faceWidth) {
        const FaceRecord::Point a = face->landmarks[0], b = face->landmarks[16];
        faceWidth = std::trunc(std::hypot(double(a.x) - b.x, double(a.y) - b.y));
        madeFor = description_.faceWidth;
    }
    const auto scaled = [&](int64_t value) { return std::trunc(double(value) * faceWidth / madeFor); };
    // Sideways, horizontal values are fractions of the frame's height and vertical ones of its width.
    const double stretch = sideways ? double(frame.width) / frame.height : 1;
    const FaceRecord::Point pivot = pointOf(description_.origin, frame, face);
    Placement place{double(pivot.x),
                    double(pivot.y),
                    scaled(x_.offset) * stretch,
                    scaled(y_.offset) / stretch,
                    scaled(x_.size) * stretch,
                    scaled(y_.size) / stretch,
                    description_.onFaces ? face->roll : 0};
    if (!description_.origin.landmark) { // turns around the centre of the frame
        place.left += place.pivotX - frame.width / 2.;
        place.top += place.pivotY - frame.height / 2.;
        place.pivotX = frame.width / 2.;
        place.pivotY = frame.height / 2.;
    }
    video::draw({animation_.frames[current_].pixels.data(), animation_.width, animation_.height}, place,
                frame);
}

} // namespace vc::video
