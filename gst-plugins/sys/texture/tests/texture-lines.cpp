// Runs the command lines from the comments at the top of the element files.
#include "deinit.h"
#include "platform/gst/ptr.h"
#include <filesystem>
#include <fstream>
#include <gst/gst.h>
#include <gtest/gtest.h>

TEST(TextureLines, EveryCommandLineRunsToItsEnd)
{
    gst_init(nullptr, nullptr);
    int lines = 0;
    for (const auto& file : std::filesystem::directory_iterator(SOURCES)) {
        std::ifstream text(file.path());
        const std::string start = "    gst-launch-1.0 ";
        for (std::string line; std::getline(text, line);) {
            if (!line.starts_with(start)) continue;
            ++lines;
            for (std::string more; line.ends_with("\\") && std::getline(text, more);) {
                line.pop_back();
                line += more;
            }
            GError* error = nullptr;
            char** words = nullptr;
            ASSERT_TRUE(g_shell_parse_argv(line.c_str() + start.size(), nullptr, &words, nullptr));
            const GstPtr<GstElement> pipeline(gst_parse_launchv(const_cast<const gchar**>(words), &error));
            g_strfreev(words);
            ASSERT_TRUE(pipeline && !error) << line << "\n" << error->message;
            gst_element_set_state(pipeline.get(), GST_STATE_PLAYING);
            const GstPtr<GstBus> bus(gst_element_get_bus(pipeline.get()));
            const GstPtr<GstMessage> message(gst_bus_timed_pop_filtered(
                bus.get(), 20 * GST_SECOND, GstMessageType(GST_MESSAGE_ERROR | GST_MESSAGE_EOS)));
            EXPECT_TRUE(message && GST_MESSAGE_TYPE(message.get()) == GST_MESSAGE_EOS) << line;
            gst_element_set_state(pipeline.get(), GST_STATE_NULL);
        }
    }
    EXPECT_GE(lines, 9);
}
