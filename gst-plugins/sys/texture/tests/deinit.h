// Ends GStreamer after the last test: only then does its leak tracer say what is left (see CMakeLists.txt).
#pragma once
#include <gst/gst.h>
#include <gtest/gtest.h>

namespace {

struct Deinit : testing::Environment {
    void TearDown() override { gst_deinit(); }
};
[[maybe_unused]] const auto* const deinit = testing::AddGlobalTestEnvironment(new Deinit);

} // namespace
