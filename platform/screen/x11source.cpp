#include "platform/screen/cursor.h"
#include "platform/screen/pixels.h"
#include "platform/screen/source.h"
#include "platform/screen/tracker.h"
#include "platform/texture/texture.h"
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

Frame scaled(const Frame& frame, int width, int height)
{
    using namespace texture;
    const std::shared_ptr<std::uint8_t> pixels(new std::uint8_t[std::size_t(width) * height * 4],
                                               std::default_delete<std::uint8_t[]>());
    Layer layer;
    layer.picture = {const_cast<std::uint8_t*>(frame.pixels.get()), frame.width * 4, frame.width,
                     frame.height};
    layer.crop = {0, 0, frame.width, frame.height};
    layer.place = {0, 0, width, height};
    Mixer().mix({pixels.get(), width * 4, width, height}, {}, {&layer, 1});
    return {width, height, pixels, {}};
}

class X11Source final : public Source {
public:
    explicit X11Source(Target target) : tracker_(std::move(target)), x_(tracker_.display()), pixels_(x_)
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

    bool find(Time now) override
    {
        takeEvents();
        if (x_.broken()) throw std::runtime_error("the X display is gone");
        if (moved_ || (!source_ && now - lastLook_ >= Tracker::searchAgain)) locate(now);
        return source_;
    }

    Frame read(Time now, bool showCursor) override
    {
        if (paintedAt_ && now < *paintedAt_) return lastInPlace();
        Cursor cursorNow = showCursor ? cursor() : Cursor();
        if (changed_ || !damageEvent_ || !last_.pixels || !cursorNow.looksLike(cursor_)) {
            // Clear the damage before reading, so that changes in between are reported again.
            if (damage_) xcb_damage_subtract(x_, damage_, XCB_NONE, XCB_NONE);
            changed_ = false;
            const Inside at = paintedPart();
            auto picture = pixels_.read(source_, inSource_.x + at.x, inSource_.y + at.y, at.width, at.height);
            if (!picture) {
                moved_ = true;
                return {};
            }
            if (const auto& image = cursorNow.image)
                draw({xcb_xfixes_get_cursor_image_cursor_image(image.get()), cursorNow.x, cursorNow.y,
                      image->width, image->height},
                     picture.get(), at.width, at.height);
            cursor_ = std::move(cursorNow);
            last_ = {at.width, at.height, std::move(picture), {}};
        }
        paintedAt_.reset();
        moved_ |= hasGrown(); // perhaps there is more to wait for
        return lastInPlace();
    }

private:
    struct Size {
        int width = 0, height = 0;
        bool operator==(const Size&) const = default;
    };

    void takeEvents()
    {
        while (const Reply<xcb_generic_event_t> event{xcb_poll_for_event(x_)}) {
            const int type = event->response_type & 0x7f;
            // What was closed, hidden or smaller has lost contents, however briefly: find() can miss it.
            if (type == XCB_MAP_NOTIFY || type == XCB_DESTROY_NOTIFY) painted_ = {};
            if (type == XCB_CONFIGURE_NOTIFY && place_)
                keepWithin(shownAfter(reinterpret_cast<const xcb_configure_notify_event_t&>(*event)));
            if (damageEvent_ && type == damageEvent_)
                changed_ = true;
            else
                moved_ |= tracker_.concerns(*event);
        }
    }

    void locate(Time now)
    {
        lastLook_ = now;
        moved_ = false;
        changed_ = true;
        place_ = tracker_.find();
        const xcb_drawable_t before = source_;
        inSource_ = {};
        source_ = !place_ ? 0 : place_->window == x_.root() ? x_.root() : pictureOfWindow();
        if (source_ == x_.root()) watchFor(source_);
        if (before && before != x_.root()) xcb_free_pixmap(x_, before);
        takeEvents(); // contents may have been lost since the last ones, before this picture began
        if (!source_) {
            painted_ = {};
            last_ = {};
            return;
        }
        // It may have been opened or restored just now, also when the capture has only begun.
        if (hasGrown() && (!painted_.width || !paintedAt_)) waitForClient(now);
    }

    // A new window, and the new parts of one that grows, show what lies behind until the client has painted.
    // Until then the last frame stays. A window that goes on growing, because somebody drags its edge, is
    // read whenever that time ends, up to the size that it had when the time began.
    void waitForClient(Time now)
    {
        painted_ = size_;
        paintedAt_ = now + std::chrono::milliseconds(250);
        changed_ = true;
    }

    // The window shows no more than this now, or did for a moment. The client has to paint the rest anew.
    void keepWithin(Size shown)
    {
        // When a window without a frame changes its size, the server keeps its contents only on request.
        if (!keepsContents_ && shown != size_) painted_ = {};
        painted_ = {std::min(painted_.width, shown.width), std::min(painted_.height, shown.height)};
        if (painted_.width <= 0 || painted_.height <= 0) painted_ = {};
    }

    // A frame can be smaller than its window, which is then rolled up.
    Size shownAfter(const xcb_configure_notify_event_t& change) const
    {
        if (change.window == place_->window) return {change.width, change.height};
        return {change.width + change.border_width - inSource_.x,
                change.height + change.border_width - inSource_.y};
    }

    bool hasGrown() const { return size_.width > painted_.width || size_.height > painted_.height; }

    Inside paintedPart() const
    {
        Inside part = place_->inside;
        if (!hasGrown()) return part;
        part.width = std::clamp(painted_.width - part.x, 1, part.width);
        part.height = std::clamp(painted_.height - part.y, 1, part.height);
        return part;
    }

    // In the window's present size, which its users crop and arrange.
    Frame lastInPlace() const
    {
        const Inside& now = place_->inside;
        const bool fits = last_.width == now.width && last_.height == now.height;
        return fits || !last_.pixels ? last_ : scaled(last_, now.width, now.height);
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
        const auto own = VC_XCB_ASK(get_geometry, x_, place_->window);
        const auto attributes = VC_XCB_ASK(get_window_attributes, x_, place_->window);
        const auto within = VC_XCB_ASK(translate_coordinates, x_, place_->window, frame, 0, 0);
        if (!size || !own || !attributes || !within) return 0;
        keepsContents_ = frame != place_->window || attributes->bit_gravity == XCB_GRAVITY_NORTH_WEST;
        const Size shown{std::min<int>(own->width, size->width - within->dst_x),
                         std::min<int>(own->height, size->height - within->dst_y)};
        keepWithin(shown);
        size_ = shown;
        const int border = size->border_width;
        inSource_ = {within->dst_x + border, within->dst_y + border};

        // Window managers animate restoring: the window is back when its frame has its full size.
        const Inside& at = place_->inside;
        const bool fits = inSource_.x + at.x + at.width <= size->width + 2 * border &&
                          inSource_.y + at.y + at.height <= size->height + 2 * border;
        if (!fits && !source_) return 0;

        const xcb_pixmap_t pixmap = xcb_generate_id(x_);
        const Reply<xcb_generic_error_t> error{
            xcb_request_check(x_, xcb_composite_name_window_pixmap_checked(x_, frame, pixmap))};
        if (error) return 0;
        watchFor(frame);
        return pixmap;
    }

    // Always anew: it ends with its window, whose id another one may have by now.
    void watchFor(xcb_window_t window)
    {
        if (!damageEvent_) return;
        if (damage_) xcb_damage_destroy(x_, damage_);
        damage_ = xcb_generate_id(x_);
        xcb_damage_create(x_, damage_, window, XCB_DAMAGE_REPORT_LEVEL_NON_EMPTY);
    }

    Cursor cursor()
    {
        Cursor now;
        if (!canShowCursor_) return now;
        const auto question = xcb_xfixes_get_cursor_image(x_);
        const auto pointer = VC_XCB_ASK(query_pointer, x_, place_->window);
        now.image = VC_XCB_ANSWER(xfixes_get_cursor_image, x_, question);
        if (!pointer || !now.image) return {};
        now.x = pointer->win_x - now.image->xhot - place_->inside.x;
        now.y = pointer->win_y - now.image->yhot - place_->inside.y;
        return now;
    }

    Tracker tracker_;
    const Connection& x_;
    Pixels pixels_;

    std::optional<Found> place_;
    xcb_drawable_t source_ = 0; // the root or a window's pixmap; 0 while the target is missing
    struct {
        int x = 0, y = 0;
    } inSource_; // the origin of the target window in it
    bool moved_ = true, changed_ = true;
    Time lastLook_;
    std::optional<Time> paintedAt_; // while the client is given time
    Size size_, painted_;       // what a target window shows, and what its client has painted of it by then
    bool keepsContents_ = true; // when its size changes

    int damageEvent_ = 0;
    xcb_damage_damage_t damage_ = 0;
    bool canShowCursor_ = false;
    Cursor cursor_;
    Frame last_;
};

} // namespace

std::unique_ptr<Source> x11Source(Target target)
{
    return std::make_unique<X11Source>(std::move(target));
}

} // namespace vc::screen
