#include "qvxsdk/Encoder/ColourDescription.h"
#define GST_USE_UNSTABLE_API
#include "platform/gst/ptr.h"
#include <bit>
#include <gst/codecparsers/gstav1parser.h>
#include <gst/codecparsers/gsth265parser.h>
#include <gst/video/video.h>
#include <span>
#include <vector>

namespace QVXSDK::Encoder {
namespace {

// The bits of a header's payload without the 1 and the zeros that end it.
class Bits {
public:
    explicit Bits(std::span<const guint8> bytes)
    {
        for (const guint8 byte : bytes) append(byte, 8);
        while (!mBits.empty() && !mBits.back()) mBits.pop_back();
        if (!mBits.empty()) mBits.pop_back();
    }

    std::size_t size() const { return mBits.size(); }
    void append(guint32 value, int count)
    {
        while (count--) mBits.push_back(value >> count & 1);
    }
    // Removes everything from there on, and returns it.
    std::vector<bool> cut(std::size_t position)
    {
        std::vector<bool> tail(mBits.begin() + std::ptrdiff_t(position), mBits.end());
        mBits.resize(position);
        return tail;
    }
    void append(const std::vector<bool>& bits) { mBits.insert(mBits.end(), bits.begin(), bits.end()); }

    std::vector<guint8> toBytes() const
    {
        std::vector<guint8> bytes(mBits.size() / 8 + 1);
        for (std::size_t i = 0; i < mBits.size(); ++i) bytes[i / 8] |= guint8(mBits[i] << (7 - i % 8));
        bytes.back() |= guint8(0x80 >> mBits.size() % 8);
        return bytes;
    }

private:
    std::vector<bool> mBits;
};

void appendDescription(Bits& bits, const GstVideoColorimetry& colours)
{
    bits.append(gst_video_color_primaries_to_iso(colours.primaries), 8);
    bits.append(gst_video_transfer_function_to_iso(colours.transfer), 8);
    bits.append(gst_video_color_matrix_to_iso(colours.matrix), 8);
}

// New bytes for a part of a frame; none if it needs no change.
struct Change {
    gsize position = 0, size = 0;
    std::vector<guint8> bytes;
};

// --- AV1 ------------------------------------------------------------------------------------------------

Change describeAV1(const BufferMap& unit, const GstVideoColorimetry& colours)
{
    const std::unique_ptr<GstAV1Parser, decltype(&gst_av1_parser_free)> parser(gst_av1_parser_new(),
                                                                               gst_av1_parser_free);
    GstAV1OBU obu;
    for (guint32 position = 0, used = 0; position < unit.size(); position += used) {
        if (gst_av1_parser_identify_one_obu(parser.get(), unit.data() + position,
                                            guint32(unit.size() - position), &obu,
                                            &used) != GST_AV1_PARSER_OK)
            return {};
        GstAV1SequenceHeaderOBU header;
        if (obu.obu_type != GST_AV1_OBU_SEQUENCE_HEADER) continue;
        if (gst_av1_parser_parse_sequence_header_obu(parser.get(), &obu, &header) != GST_AV1_PARSER_OK ||
            header.seq_profile != GST_AV1_PROFILE_0 || header.color_config.mono_chrome ||
            header.color_config.color_description_present_flag)
            return {};

        // Such a header ends with the flag for a description, the range, the chroma position (2 bits),
        // separate chroma quantizers and film grain.
        Bits bits({obu.data, obu.obu_size});
        const auto tail = bits.cut(bits.size() - 6);
        bits.append(1, 1);
        appendDescription(bits, colours);
        bits.append(colours.range == GST_VIDEO_COLOR_RANGE_0_255, 1);
        bits.append({tail.begin() + 2, tail.end()});

        Change change{gsize(obu.data - unit.data()) - 1, obu.obu_size + 1, bits.toBytes()};
        constexpr gsize maxShortSize = 127; // that takes one byte
        if (!obu.header.obu_has_size_field || change.bytes.size() > maxShortSize) return {};
        change.bytes.insert(change.bytes.begin(), guint8(change.bytes.size()));
        return change;
    }
    return {};
}

// --- HEVC -----------------------------------------------------------------------------------------------

// In a stream, a byte of 3 stands between two zeros and a next byte of at most 3.
std::vector<guint8> removeEmulationPrevention(std::span<const guint8> escaped)
{
    std::vector<guint8> bytes;
    int zeros = 0;
    for (const guint8 byte : escaped) {
        const bool isEscape = zeros >= 2 && byte == 3;
        if (!isEscape) bytes.push_back(byte);
        zeros = byte ? 0 : zeros + 1;
    }
    return bytes;
}

std::vector<guint8> addEmulationPrevention(const std::vector<guint8>& bytes)
{
    std::vector<guint8> escaped;
    int zeros = 0;
    for (const guint8 byte : bytes) {
        if (zeros >= 2 && byte <= 3) {
            escaped.push_back(3);
            zeros = 0;
        }
        escaped.push_back(byte);
        zeros = byte ? 0 : zeros + 1;
    }
    return escaped;
}

// The size of an Exp-Golomb code.
std::size_t codeSize(guint32 value)
{
    return 2 * std::size_t(std::bit_width(value + 1)) - 1;
}

// A sequence parameter set without colours has a flag in their place: for the colours alone, or for the whole
// signal type. Returns the number of bits from that flag to the end.
std::size_t sizeFromColours(const GstH265VUIParams& vui)
{
    std::size_t size = 9; // flags, the last of which is for extensions of the set
    if (vui.timing_info_present_flag)
        size +=
            64 + 2 + (vui.poc_proportional_to_timing_flag ? codeSize(vui.num_ticks_poc_diff_one_minus1) : 0);
    if (vui.bitstream_restriction_flag)
        size += 3 + codeSize(vui.min_spatial_segmentation_idc) + codeSize(vui.max_bytes_per_pic_denom) +
                codeSize(vui.max_bits_per_min_cu_denom) + codeSize(vui.log2_max_mv_length_horizontal) +
                codeSize(vui.log2_max_mv_length_vertical);
    return size;
}

Change describeHEVC(const BufferMap& unit, const GstVideoColorimetry& colours)
{
    const std::unique_ptr<GstH265Parser, decltype(&gst_h265_parser_free)> parser(gst_h265_parser_new(),
                                                                                 gst_h265_parser_free);
    GstH265NalUnit nal;
    for (guint position = 0; gst_h265_parser_identify_nalu(parser.get(), unit.data(), position, unit.size(),
                                                           &nal) == GST_H265_PARSER_OK;
         position = nal.offset + nal.size) {
        GstH265SPS set;
        if (nal.type != GST_H265_NAL_SPS) {
            gst_h265_parser_parse_nal(parser.get(), &nal);
            continue;
        }
        const GstH265VUIParams& vui = set.vui_params;
        if (gst_h265_parser_parse_sps(parser.get(), &nal, &set, TRUE) != GST_H265_PARSER_OK ||
            !set.vui_parameters_present_flag || set.sps_extension_flag ||
            vui.colour_description_present_flag || vui.chroma_loc_info_present_flag ||
            vui.default_display_window_flag || vui.hrd_parameters_present_flag)
            return {};

        Bits bits(removeEmulationPrevention({nal.data + nal.offset, nal.size}));
        const auto tail = bits.cut(bits.size() - sizeFromColours(vui));
        if (!vui.video_signal_type_present_flag) {
            constexpr guint32 unspecifiedFormat = 5;
            bits.append(1, 1);
            bits.append(unspecifiedFormat, 3);
            bits.append(colours.range == GST_VIDEO_COLOR_RANGE_0_255, 1);
        }
        bits.append(1, 1);
        appendDescription(bits, colours);
        bits.append({tail.begin() + 1, tail.end()});
        return {nal.offset, nal.size, addEmulationPrevention(bits.toBytes())};
    }
    return {};
}

// --- The encoder's output -------------------------------------------------------------------------------

GstBuffer* apply(const Change& change, GstBuffer* unit)
{
    const GstPtr<GstBuffer> plain(unit);
    GstBuffer* const described = gst_buffer_new_allocate(nullptr, change.bytes.size(), nullptr);
    gst_buffer_fill(described, 0, change.bytes.data(), change.bytes.size());
    GstBuffer* const before = gst_buffer_copy_region(unit, GST_BUFFER_COPY_MEMORY, 0, change.position);
    GstBuffer* const result = gst_buffer_append(before, described);
    gst_buffer_copy_into(result, unit, GST_BUFFER_COPY_MEMORY, change.position + change.size, gsize(-1));
    gst_buffer_copy_into(result, unit, GST_BUFFER_COPY_METADATA, 0, gsize(-1));
    return result;
}

template <Change describe(const BufferMap&, const GstVideoColorimetry&)>
GstPadProbeReturn onUnit(GstPad* pad, GstPadProbeInfo* info, gpointer)
{
    GstBuffer* const unit = GST_PAD_PROBE_INFO_BUFFER(info);
    if (GST_BUFFER_FLAG_IS_SET(unit, GST_BUFFER_FLAG_DELTA_UNIT)) return GST_PAD_PROBE_OK;
    const GstPtr<GstCaps> caps(gst_pad_get_current_caps(pad));
    const char* const text =
        caps ? gst_structure_get_string(gst_caps_get_structure(caps.get(), 0), "colorimetry") : nullptr;
    GstVideoColorimetry colours;
    if (!text || !gst_video_colorimetry_from_string(&colours, text)) return GST_PAD_PROBE_OK;
    const Change change = describe(BufferMap(unit, GST_MAP_READ), colours);
    if (!change.bytes.empty()) GST_PAD_PROBE_INFO_DATA(info) = apply(change, unit);
    return GST_PAD_PROBE_OK;
}

} // namespace

void describeColours(GstElement* encoder, QvxMediaCodec codec)
{
    const GstPtr<GstPad> pad(gst_element_get_static_pad(encoder, "src"));
    gst_pad_add_probe(pad.get(), GST_PAD_PROBE_TYPE_BUFFER,
                      codec == MEDIA_CODEC_AV1 ? onUnit<describeAV1> : onUnit<describeHEVC>, nullptr,
                      nullptr);
}

} // namespace QVXSDK::Encoder
