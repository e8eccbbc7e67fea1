// Scoped ownership of GStreamer and GLib objects. Header-only: the platform library does not link GStreamer.
//
//     const GstPtr<GstPad> pad(gst_element_get_static_pad(element, "src"));   // takes ownership
//     GstPtr<GstSample> kept = vc::addRef(sample);                            // shares it
//     if (const BufferMap map{buffer, GST_MAP_READ}) use(map.data(), map.size());
#pragma once
#include <gst/gst.h>
#include <memory>
#include <type_traits>

namespace vc {
namespace detail {

template <class T, class... Types>
inline constexpr bool isOneOf = (std::is_same_v<T, Types> || ...);

template <class T>
inline constexpr bool isMiniObject = isOneOf<T, GstBuffer, GstBufferList, GstCaps, GstContext, GstEvent,
                                             GstMemory, GstMessage, GstQuery, GstSample, GstTagList>;

struct GstRelease {
    template <class T>
    void operator()(T* object) const
    {
        if constexpr (isMiniObject<T>)
            gst_mini_object_unref(GST_MINI_OBJECT_CAST(object));
        else if constexpr (std::is_same_v<T, GstStructure>)
            gst_structure_free(object);
        else if constexpr (std::is_same_v<T, GstIterator>)
            gst_iterator_free(object);
        else if constexpr (std::is_same_v<T, GError>)
            g_error_free(object);
        else if constexpr (std::is_same_v<T, GVariant>)
            g_variant_unref(object);
        else if constexpr (std::is_same_v<T, GBytes>)
            g_bytes_unref(object);
        else if constexpr (std::is_arithmetic_v<T>) // a string or byte array
            g_free(object);
        else
            g_object_unref(object);
    }
};

} // namespace detail

// Owns one reference to a GObject or mini object, or one of the plain types listed in GstRelease.
template <class T>
using GstPtr = std::unique_ptr<T, detail::GstRelease>;

// Takes a further reference to a GObject or mini object. Null stays null.
template <class T>
GstPtr<T> addRef(T* object)
{
    if (!object) return nullptr;
    if constexpr (detail::isMiniObject<T>)
        gst_mini_object_ref(GST_MINI_OBJECT_CAST(object));
    else
        g_object_ref(object);
    return GstPtr<T>(object);
}

// Maps a buffer for the lifetime of the object. Converts to false when mapping failed.
class BufferMap {
public:
    BufferMap(GstBuffer* buffer, GstMapFlags flags)
        : buffer_(buffer && gst_buffer_map(buffer, &info_, flags) ? buffer : nullptr)
    {
    }
    ~BufferMap()
    {
        if (buffer_) gst_buffer_unmap(buffer_, &info_);
    }
    BufferMap(const BufferMap&) = delete;
    BufferMap& operator=(const BufferMap&) = delete;

    explicit operator bool() const { return buffer_; }
    template <class T = guint8>
    T* data() const
    {
        return reinterpret_cast<T*>(info_.data);
    }
    gsize size() const { return info_.size; }

private:
    GstMapInfo info_ = GST_MAP_INFO_INIT;
    GstBuffer* const buffer_;
};

} // namespace vc

using vc::BufferMap;
using vc::GstPtr;
