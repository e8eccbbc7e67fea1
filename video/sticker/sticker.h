// A sticker: an animation that is drawn on every face, or at a place of the frame, and that may move and end.
//
//   Sticker sticker(description, decodePng(file));
//   const int completions = sticker.draw(frame, scene);   // once per frame, from one thread at a time
#pragma once
#include "video/facerecord.h"
#include "video/sticker/apng.h"
#include "video/sticker/draw.h"
#include <optional>
#include <string_view>

namespace vc::video {

// The point that offsets refer to.
struct Origin {
    int halvesX = 0, halvesY = 0; // 0, 1 or 2 halves of the frame's size
    std::optional<int> landmark;  // 0 to 67; takes precedence

    // "top-left", "center-center" and so on, or "flm30". Unknown text is "bottom-right".
    static Origin parse(std::string_view text);
};

struct StickerDescription {
    // Horizontal or vertical values.
    struct Axis {
        int offset = 0, size = 0;
        int reference = 0;         // the frame size that the values were made for; 0 for any
        std::optional<int> range;  // the start is random between `offset` and this
        std::optional<int> target; // the end of the movement, from `targetOrigin`
    };
    int id = 0;
    bool onFaces = false, repeat = false;
    int faceWidth = 0;    // from landmark 0 to 16, of the face that the values were made for
    int milliseconds = 0; // how long it lasts and moves; 0 for no limit
    Origin origin;
    std::optional<Origin> targetOrigin;
    Axis x, y;
};

// What is known about the frame.
struct Scene {
    double seconds = 0;
    double frameRate = 30;
    bool sideways = false; // it will be shown turned by 90 or 270 degrees
    std::span<const FaceRecord> faces;
};

class Sticker {
public:
    Sticker(const StickerDescription& description, Animation animation);

    int id() const { return description_.id; }
    // Returns how many end conditions (last frame, target, time) this frame met. After any, it draws no more.
    int draw(const Frame& frame, const Scene& scene);

private:
    // The position along one axis, in pixels from the origin.
    struct Track {
        int64_t offset = 0, size = 0, step = 0, target = 0;
        bool hasArrived() const { return step == 0 || (step > 0 ? offset > target : offset < target); }
    };
    void layOut(const Frame& frame, const Scene& scene);
    bool advanceAnimation(double now); // returns true at the end of the last frame
    void drawAt(const Frame& frame, const FaceRecord* face, bool sideways) const;

    const StickerDescription description_;
    Animation animation_;
    int width_ = 0, height_ = 0; // of the frames that x_ and y_ are laid out for
    Track x_, y_;
    int64_t frameLimit_ = 0, framesDrawn_ = 0;
    size_t current_ = 0;
    std::optional<double> nextSwitch_;
    bool completed_ = false;
};

} // namespace vc::video
