// Deinitialises GStreamer after the last test, so that its leak tracer reports (see CMakeLists.txt).
#pragma once
#include <gst/gst.h>
#include <gtest/gtest.h>

namespace {

struct Deinit : testing::Environment {
    void TearDown() override { gst_deinit(); }
};
[[maybe_unused]] const auto* const deinit = testing::AddGlobalTestEnvironment(new Deinit);

} // namespace
