#include "qvxsdk/Sink/AV1Configuration.h"
#define GST_USE_UNSTABLE_API
#include <gst/codecparsers/gstav1parser.h>

namespace QVXSDK::Sink {
namespace {

constexpr guint8 temporalDelimiter[] = {0x12, 0x00};
constexpr guint8 markerAndVersion = 0x81;

} // namespace

GstPtr<GstBuffer> createAV1Configuration(GstBuffer* unit)
{
    const BufferMap map(unit, GST_MAP_READ);
    const std::unique_ptr<GstAV1Parser, decltype(&gst_av1_parser_free)> parser(gst_av1_parser_new(),
                                                                               gst_av1_parser_free);
    GstAV1OBU obu;
    for (guint32 position = 0, used = 0; position < map.size(); position += used) {
        const guint8* const data = map.data() + position;
        if (gst_av1_parser_identify_one_obu(parser.get(), data, guint32(map.size() - position), &obu,
                                            &used) != GST_AV1_PARSER_OK)
            return nullptr;
        GstAV1SequenceHeaderOBU header;
        if (obu.obu_type != GST_AV1_OBU_SEQUENCE_HEADER) continue;
        if (gst_av1_parser_parse_sequence_header_obu(parser.get(), &obu, &header) != GST_AV1_PARSER_OK)
            return nullptr;
        const auto& point = header.operating_points[0];
        const auto& colour = header.color_config;
        const guint8 head[] = {markerAndVersion, guint8(header.seq_profile << 5 | point.seq_level_idx),
                               guint8(point.seq_tier << 7 | colour.high_bitdepth << 6 |
                                      colour.twelve_bit << 5 | colour.mono_chrome << 4 |
                                      colour.subsampling_x << 3 | colour.subsampling_y << 2 |
                                      colour.chroma_sample_position),
                               0};
        GstPtr<GstBuffer> record(gst_buffer_new_allocate(nullptr, sizeof head + used, nullptr));
        gst_buffer_fill(record.get(), 0, head, sizeof head);
        gst_buffer_fill(record.get(), sizeof head, data, used);
        return record;
    }
    return nullptr;
}

GstBuffer* removeTemporalDelimiter(GstBuffer* unit)
{
    if (gst_buffer_memcmp(unit, 0, temporalDelimiter, sizeof temporalDelimiter) != 0) return unit;
    unit = gst_buffer_make_writable(unit);
    gst_buffer_resize(unit, sizeof temporalDelimiter, -1);
    return unit;
}

} // namespace QVXSDK::Sink
