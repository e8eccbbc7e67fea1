#include "platform/screen/pixels.h"
#include <cstring>
#include <new>
#include <stdexcept>
#include <sys/mman.h>
#include <unistd.h>
#include <xcb/shm.h>

namespace vc::screen {
namespace {

// The fourth byte of a pixel is undefined. `size` is a multiple of 16.
void makeOpaque(std::uint8_t* pixels, std::size_t size)
{
    using Four = std::uint32_t __attribute__((vector_size(16)));
    const Four opaque = {0xff000000, 0xff000000, 0xff000000, 0xff000000};
    auto* each = reinterpret_cast<Four*>(pixels);
    for (auto* const end = each + size / sizeof(Four); each != end; ++each) *each |= opaque;
}

bool hasFourBytes(const Connection& x)
{
    const auto* setup = xcb_get_setup(x);
    if (setup->image_byte_order != XCB_IMAGE_ORDER_LSB_FIRST || x.screen().root_depth != 24) return false;
    for (auto format = xcb_setup_pixmap_formats_iterator(setup); format.rem; xcb_format_next(&format))
        if (format.data->depth == x.screen().root_depth) return format.data->bits_per_pixel == 32;
    return false;
}

} // namespace

Pixels::Segment::~Segment()
{
    if (data) munmap(data, size);
}

Pixels::Pixels(const Connection& x) : x_(x)
{
    if (!hasFourBytes(x))
        throw std::runtime_error("cannot read pictures of a display with " +
                                 std::to_string(x.screen().root_depth) + " bits per pixel");
    if (!x.has(&xcb_shm_id)) return;
    const auto version = VC_XCB_ASK(shm_query_version, x);
    shared_ = version && (version->major_version > 1 || version->minor_version >= 2);
}

std::unique_ptr<Pixels::Segment> Pixels::make(std::size_t size)
{
    auto segment = std::make_unique<Segment>();
    const int file = memfd_create("screen", MFD_CLOEXEC);
    if (file < 0 || ftruncate(file, off_t(size)) != 0) {
        if (file >= 0) close(file);
        throw std::bad_alloc();
    }
    void* data = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    if (data == MAP_FAILED) {
        close(file);
        throw std::bad_alloc();
    }
    segment->data = static_cast<std::uint8_t*>(data);
    segment->size = size;
    if (!shared_) {
        close(file);
        return segment;
    }
    segment->id = xcb_generate_id(x_);
    // XCB closes the descriptor after sending it. A remote server cannot receive it.
    const Reply<xcb_generic_error_t> error{
        xcb_request_check(x_, xcb_shm_attach_fd_checked(x_, segment->id, file, false))};
    if (error) {
        segment->id = 0;
        shared_ = false;
    }
    return segment;
}

std::unique_ptr<Pixels::Segment> Pixels::take(std::size_t size)
{
    // A stalled reader leaves dozens of segments behind, of up to 32 MB each.
    constexpr std::size_t spare = 4;
    std::unique_ptr<Segment> taken;
    std::vector<std::unique_ptr<Segment>> useless;
    {
        const std::lock_guard lock(pool_->mutex);
        auto& free = pool_->free;
        while (!free.empty() && !taken) {
            const bool fits = free.back()->size == size && free.size() <= spare;
            if (fits)
                taken = std::move(free.back());
            else
                useless.push_back(std::move(free.back()));
            free.pop_back();
        }
    }
    for (const auto& segment : useless)
        if (segment->id) xcb_shm_detach(x_, segment->id);
    return taken ? std::move(taken) : make(size);
}

std::shared_ptr<std::uint8_t> Pixels::read(xcb_drawable_t from, int x, int y, int width, int height)
{
    const std::size_t bytes = std::size_t(width) * height * 4;
    auto segment = take((bytes + 4095) & ~std::size_t(4095));
    bool done = false;
    if (segment->id) {
        done = bool(VC_XCB_ASK(shm_get_image, x_, from, x, y, width, height, ~0U, XCB_IMAGE_FORMAT_Z_PIXMAP,
                               segment->id, 0));
    } else if (const auto image =
                   VC_XCB_ASK(get_image, x_, XCB_IMAGE_FORMAT_Z_PIXMAP, from, x, y, width, height, ~0U)) {
        done = std::size_t(xcb_get_image_data_length(image.get())) >= bytes;
        if (done) std::memcpy(segment->data, xcb_get_image_data(image.get()), bytes);
    }
    if (done) makeOpaque(segment->data, segment->size);

    Segment* const raw = segment.release();
    std::shared_ptr<std::uint8_t> picture(raw->data, [raw, pool = pool_](std::uint8_t*) {
        std::unique_ptr<Segment> back(raw);
        const std::lock_guard lock(pool->mutex);
        pool->free.push_back(std::move(back));
    });
    return done ? picture : nullptr;
}

} // namespace vc::screen
