#include "platform/screen/pixels.h"
#include "platform/screen/tracker.h"
#include "platform/tasks/queue.h"
#include <atomic>
#include <stdexcept>
#include <xcb/composite.h>
#include <xcb/damage.h>
#include <xcb/xfixes.h>

namespace vc::screen {
namespace {

// Redirects all windows to off-screen pixmaps, so that covered ones can be captured. This lasts as long as
// the requesting connection, hence one per process: toggling it makes the desktop flicker.
void giveWindowsTheirOwnPictures()
{
    static std::mutex mutex;
    static std::unique_ptr<Connection> keeper;
    const std::lock_guard lock(mutex);
    // Only a round trip shows that the server is still alive.
    if (keeper && VC_XCB_ASK(get_input_focus, *keeper)) return;
    auto x = std::make_unique<Connection>();
    if (!x->has(&xcb_composite_id))
        throw std::runtime_error("the display cannot capture windows (no Composite)");
    VC_XCB_ASK(composite_query_version, *x, 0, 4);
    xcb_composite_redirect_subwindows(*x, x->root(), XCB_COMPOSITE_REDIRECT_AUTOMATIC);
    VC_XCB_ASK(get_input_focus, *x); // complete when this round trip returns
    keeper = std::move(x);
}

struct Cursor {
    int x = 0, y = 0; // position of the cursor image in the frame
    Reply<xcb_xfixes_get_cursor_image_reply_t> image;

    bool looksLike(const Cursor& other) const
    {
        if (!image || !other.image) return !image && !other.image;
        return x == other.x && y == other.y && image->cursor_serial == other.image->cursor_serial;
    }
};

// The cursor's colours are premultiplied.
void draw(const Cursor& cursor, std::uint8_t* picture, int width, int height)
{
    const std::uint32_t* image = xcb_xfixes_get_cursor_image_cursor_image(cursor.image.get());
    for (int row = 0; row < cursor.image->height; ++row) {
        for (int column = 0; column < cursor.image->width; ++column) {
            const int x = cursor.x + column, y = cursor.y + row;
            if (x < 0 || y < 0 || x >= width || y >= height) continue;
            const std::uint32_t over = image[row * cursor.image->width + column];
            std::uint8_t* pixel = picture + (std::size_t(y) * width + x) * 4;
            for (int channel = 0; channel < 3; ++channel)
                pixel[channel] = std::uint8_t(std::min(
                    255U, (over >> (8 * channel) & 255) + pixel[channel] * (255 - (over >> 24)) / 255));
        }
    }
}

} // namespace

class Capture::Work {
public:
    Work(Target target, std::chrono::nanoseconds interval, Listener listener)
        : tracker_(std::move(target)), x_(tracker_.display()), pixels_(x_),
          interval_(std::max<std::chrono::nanoseconds>(interval, std::chrono::milliseconds(1))),
          listener_(std::move(listener))
    {
        if (x_.has(&xcb_xfixes_id)) {
            VC_XCB_ASK(xfixes_query_version, x_, 5, 0);
            canShowCursor_ = true;
        }
        if (x_.has(&xcb_damage_id)) {
            VC_XCB_ASK(damage_query_version, x_, 1, 1);
            damageEvent_ = xcb_get_extension_data(x_, &xcb_damage_id)->first_event;
        }
    }

    void run()
    try {
        // Frames carry their scheduled time, so they are evenly spaced under load. A late one is skipped.
        auto beat = std::chrono::steady_clock::now();
        do {
            takeEvents();
            if (moved_ || (!source_ && beat - lastLook_ >= Tracker::searchAgain)) locate();
            if (source_ && beat >= paintedAt_) deliver(beat);
            if (x_.broken()) throw std::runtime_error("the X display is gone");
            beat += interval_ * (1 + (std::chrono::steady_clock::now() - beat) / interval_);
        } while (worker.sleepUntil(beat));
    } catch (const std::exception& error) {
        if (!worker.stopped() && listener_.failed) listener_.failed(error.what());
    }

    tasks::Queue worker;
    std::atomic<bool> showCursor = false;

private:
    void takeEvents()
    {
        while (const Reply<xcb_generic_event_t> event{xcb_poll_for_event(x_)}) {
            if (damageEvent_ && (event->response_type & 0x7f) == damageEvent_)
                changed_ = true;
            else
                moved_ |= tracker_.concerns(*event);
        }
    }

    void locate()
    {
        lastLook_ = std::chrono::steady_clock::now();
        moved_ = false;
        changed_ = true;
        place_ = tracker_.find();
        const xcb_drawable_t before = source_;
        inSource_ = {};
        source_ = !place_ ? 0 : place_->window == x_.root() ? x_.root() : pictureOfWindow();
        if (source_ == x_.root()) watchFor(source_);
        if (before && before != x_.root()) xcb_free_pixmap(x_, before);
        if (bool(source_) == present_) return;
        // A newly mapped window shows what is underneath until its client has painted.
        if (source_ && present_ && source_ != x_.root())
            paintedAt_ = lastLook_ + std::chrono::milliseconds(200);
        present_ = bool(source_);
        if (!worker.stopped() && listener_.present) listener_.present(*present_);
    }

    // The child of the root that contains the window: the window manager's frame.
    xcb_window_t frameOf(xcb_window_t window)
    {
        for (;;) {
            const auto tree = VC_XCB_ASK(query_tree, x_, window);
            if (!tree) return 0;
            if (tree->parent == x_.root()) return window;
            window = tree->parent;
        }
    }

    // A window's contents are part of its frame's pixmap.
    xcb_drawable_t pictureOfWindow()
    {
        giveWindowsTheirOwnPictures();
        const xcb_window_t frame = frameOf(place_->window);
        // Some managers minimise the frame alone.
        const std::uint32_t events = XCB_EVENT_MASK_STRUCTURE_NOTIFY;
        if (frame != place_->window) xcb_change_window_attributes(x_, frame, XCB_CW_EVENT_MASK, &events);
        const auto size = VC_XCB_ASK(get_geometry, x_, frame);
        const auto within = VC_XCB_ASK(translate_coordinates, x_, place_->window, frame, 0, 0);
        if (!size || !within) return 0;
        const int border = size->border_width;
        inSource_ = {within->dst_x + border, within->dst_y + border};

        // Window managers animate restoring: the window is back when its frame has its full size.
        const Inside& at = place_->inside;
        const bool fits = inSource_.x + at.x + at.width <= size->width + 2 * border &&
                          inSource_.y + at.y + at.height <= size->height + 2 * border;
        if (!fits && !present_.value_or(false)) return 0;

        const xcb_pixmap_t pixmap = xcb_generate_id(x_);
        const Reply<xcb_generic_error_t> error{
            xcb_request_check(x_, xcb_composite_name_window_pixmap_checked(x_, frame, pixmap))};
        if (error) return 0;
        watchFor(frame);
        return pixmap;
    }

    void watchFor(xcb_window_t window)
    {
        if (!damageEvent_ || window == damaged_) return;
        if (damage_) xcb_damage_destroy(x_, damage_);
        damage_ = xcb_generate_id(x_);
        damaged_ = window;
        xcb_damage_create(x_, damage_, window, XCB_DAMAGE_REPORT_LEVEL_NON_EMPTY);
    }

    Cursor cursor()
    {
        Cursor now;
        if (!canShowCursor_ || !showCursor) return now;
        const auto question = xcb_xfixes_get_cursor_image(x_);
        const auto pointer = VC_XCB_ASK(query_pointer, x_, place_->window);
        now.image = VC_XCB_ANSWER(xfixes_get_cursor_image, x_, question);
        if (!pointer || !now.image) return {};
        now.x = pointer->win_x - now.image->xhot - place_->inside.x;
        now.y = pointer->win_y - now.image->yhot - place_->inside.y;
        return now;
    }

    void deliver(std::chrono::steady_clock::time_point beat)
    {
        Cursor cursorNow = cursor();
        if (changed_ || !damageEvent_ || !last_.pixels || !cursorNow.looksLike(cursor_)) {
            // Clear the damage before reading, so that changes in between are reported again.
            if (damage_) xcb_damage_subtract(x_, damage_, XCB_NONE, XCB_NONE);
            changed_ = false;
            const Inside& at = place_->inside;
            auto picture = pixels_.read(source_, inSource_.x + at.x, inSource_.y + at.y, at.width, at.height);
            if (!picture) {
                moved_ = true;
                return;
            }
            if (cursorNow.image) draw(cursorNow, picture.get(), at.width, at.height);
            cursor_ = std::move(cursorNow);
            last_ = {at.width, at.height, std::move(picture), {}};
        }
        last_.time = beat;
        if (!worker.stopped()) listener_.frame(last_);
    }

    Tracker tracker_;
    const Connection& x_;
    Pixels pixels_;
    const std::chrono::nanoseconds interval_;
    Listener listener_;

    std::optional<Found> place_;
    xcb_drawable_t source_ = 0; // the root or a window's pixmap; 0 while the target is missing
    struct {
        int x = 0, y = 0;
    } inSource_; // the origin of the target window in it
    std::optional<bool> present_;
    bool moved_ = true, changed_ = true;
    std::chrono::steady_clock::time_point lastLook_, paintedAt_;

    int damageEvent_ = 0;
    xcb_damage_damage_t damage_ = 0;
    xcb_window_t damaged_ = 0;
    bool canShowCursor_ = false;
    Cursor cursor_;
    Frame last_;
};

Capture::Capture(Target target, std::chrono::nanoseconds interval, Listener listener)
    : work_(std::make_shared<Work>(std::move(target), interval, std::move(listener)))
{
    work_->worker.post([work = work_] { work->run(); });
}

Capture::~Capture()
{
    work_->worker.stop();
}

void Capture::showCursor(bool show)
{
    work_->showCursor = show;
}

} // namespace vc::screen
