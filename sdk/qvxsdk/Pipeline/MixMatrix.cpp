#include "qvxsdk/Pipeline/MixMatrix.h"
#include "qvxsdk/Pipeline/Chain.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include <vector>

namespace QVXSDK {
namespace {

using Matrix = std::vector<std::vector<double>>; // a row for each output channel

// Channels in GStreamer's order: front left and right, centre, low frequencies, rear, sides.
struct Mix {
    int inputs, outputs;
    Matrix matrix;
};
const Mix mixes[] = {
    {6, 1, {{.5, .5, .499, .353, .176, .176}}},
    {8, 1, {{.5, .5, .499, .353, .088, .088, .088, .088}}},
    {6, 2, {{.999, 0, .499, .353, .353, 0}, {0, .999, .499, .353, 0, .353}}},
    {8, 2, {{.999, 0, .499, .353, .176, 0, .176, 0}, {0, .999, .499, .353, 0, .176, 0, .176}}},
    {8,
     6,
     {{1, 0, 0, 0, 0, 0, .189, 0},
      {0, 1, 0, 0, 0, 0, 0, .189},
      {0, 0, 1, 0, 0, 0, 0, 0},
      {0, 0, 0, 1, 0, 0, 0, 0},
      {0, 0, 0, 0, 1, 0, .482, 0},
      {0, 0, 0, 0, 0, 1, 0, .482}}},
};

// Mono and stereo map unchanged to the front channels.
Matrix frontOnly(int inputs, int outputs)
{
    Matrix matrix(outputs, std::vector<double>(inputs));
    matrix[0][0] = 1;
    matrix[1][inputs - 1] = 1;
    return matrix;
}

Matrix matrixFor(int inputs, int outputs)
{
    if (outputs > 2 && (inputs == 1 || inputs == 2)) return frontOnly(inputs, outputs);
    for (const Mix& mix : mixes)
        if (mix.inputs == inputs && mix.outputs == outputs) return mix.matrix;
    return {};
}

void appendArray(GValue* to, GValue* array)
{
    gst_value_array_append_and_take_value(to, array);
}

void setMatrix(GstElement* element, const Matrix& matrix)
{
    GValue rows = G_VALUE_INIT;
    g_value_init(&rows, GST_TYPE_ARRAY);
    for (const auto& row : matrix) {
        GValue cells = G_VALUE_INIT;
        g_value_init(&cells, GST_TYPE_ARRAY);
        for (const double factor : row) {
            GValue cell = G_VALUE_INIT;
            g_value_init(&cell, G_TYPE_DOUBLE);
            g_value_set_double(&cell, factor);
            appendArray(&cells, &cell);
        }
        appendArray(&rows, &cells);
    }
    g_object_set_property(G_OBJECT(element), "matrix", &rows);
    g_value_unset(&rows);
}

} // namespace

void addMixMatrix(Chain& chain, int inputs, int outputs, std::uint64_t mask)
{
    const Matrix matrix = matrixFor(inputs, outputs);
    if (matrix.empty()) return;
    GstElement* const element = GstHelper::createElement("audiomixmatrix");
    if (!element) return;
    if (!mask) mask = outputs == 1 ? 0x4 : outputs == 2 ? 0x3 : outputs == 6 ? mask51 : mask71;
    g_object_set(element, "in-channels", inputs, "out-channels", outputs, "channel-mask", guint64{mask},
                 nullptr);
    setMatrix(element, matrix);
    chain.add(element); // it accepts this channel count only once configured
}

} // namespace QVXSDK
