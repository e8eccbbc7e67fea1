// Every program of the program folder starts: it opens its window, or ends with the expected status and
// output.
#include "platform/paths/paths.h"
#include "tests/harness/catalogue.h"
#include "tests/harness/display.h"
#include <fstream>
#include <gmock/gmock.h>

using namespace vc::harness;
namespace fs = std::filesystem;

namespace {

constexpr double patience = 60;

struct Expectation {
    std::vector<std::string> arguments;
    std::string window; // its title; empty: the program ends by itself
    int status = 0;     // of a program with a window: after SIGTERM
    std::string output;
};

const std::map<std::string, Expectation> expectations{
    {"Halvorin", {.window = "Halvorin"}},
    {"QuorvaneRemoveFilesTool", {.status = 255, .output = "Usage: "}},
    {"QuorvaneRenameVirtualCamTool", {.status = 255, .output = "The camera was not renamed"}},
    {"QuorvaneUpdateSoftwareProgram", {.window = "New Version", .status = 143}},
    {"RtxSupportProbe", {.status = 16}}, // no graphics card
    {"VireocastProxyLookup", {.status = 2}},
    {"VirtualMicRegFixer", {.output = "The microphone is set up when Vireocast starts."}},
    {"Vireocast", {.window = "Set Layout"}},
    {"VireocastCameraHost", {}}, // neither PipeWire nor v4l2loopback
    {"WelcomeWindow", {}},       // not started by Vireocast
    {"qrnvirtualmicapo", {.status = 2, .output = "usage: "}},
    {"qvx-devices", {.output = "Test Microphone"}},
    {"qvx-smoke", {.arguments = {"--help"}, .status = 2, .output = "usage: "}},
    {"with-virtual-camera", {.status = 2, .output = "usage: "}},
};

std::vector<std::string> programs(const fs::path& folder)
{
    std::vector<std::string> names;
    for (const fs::directory_entry& entry : fs::recursive_directory_iterator(folder))
        if (entry.is_regular_file() && entry.path().extension() != ".so" &&
            (entry.status().permissions() & fs::perms::owner_exec) != fs::perms::none)
            names.push_back(entry.path().lexically_relative(folder));
    return names;
}

} // namespace

TEST(DistPrograms, EachOneStarts)
{
    WebService service; // has a new version for the update tool
    serveCatalogue(service, R"([{"version": "99.0", "p_category_s": "180",
        "show_date": "2026-12-01", "download_global": "http://127.0.0.1/setup.zip"}])");
    fs::create_directories(vc::paths::config());
    std::ofstream(vc::paths::config() / "endpoints.ini") << "[WebApi]\nAddress=" << service.url() << "\n";
    std::ofstream(vc::paths::config() / "Halvorin.conf") << "server_port=0\n"; // any free one

    const Display display;
    const Folder folder;
    for (const std::string& name : programs(vc::paths::program()))
        EXPECT_TRUE(expectations.contains(name)) << name << " is missing in the table.";
    for (const auto& [name, expected] : expectations) {
        SCOPED_TRACE(name);
        std::vector<std::string> command{vc::paths::program() / name};
        command.insert(command.end(), expected.arguments.begin(), expected.arguments.end());
        const fs::path output = folder / name;
        Process program(command, {.output = output, .folder = folder.path()});
        if (!expected.window.empty()) {
            const auto hasWindowOrEnded = [&] {
                return display.waitForWindow(expected.window, 0) || !program.running();
            };
            EXPECT_TRUE(eventually(hasWindowOrEnded, patience) && program.running()) << "no window";
            program.signal(SIGTERM);
        }
        EXPECT_TRUE(eventually([&] { return !program.running(); }, patience));
        program.stop();
        EXPECT_EQ(program.wait(), expected.status);
        EXPECT_THAT(contents(output), testing::HasSubstr(expected.output));
        EXPECT_THAT(contents(output), Not(testing::ContainsRegex("shared object|undefined symbol")));
    }
}
