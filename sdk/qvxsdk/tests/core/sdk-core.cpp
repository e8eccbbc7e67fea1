#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/BasePipeline.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <qvxsdk/QvxCore.h>
#include <thread>
#include <unistd.h>

using namespace QVXSDK;
using namespace QVXSDK::Log;
using testing::ContainsRegex;

namespace {

const char logTag[] = "Tester";

std::vector<std::string> linesOf(const std::filesystem::path& file)
{
    std::ifstream in(file);
    std::vector<std::string> lines;
    for (std::string line; std::getline(in, line);) lines.push_back(line);
    return lines;
}

class Playing : public BasePipeline {
public:
    Playing() : BasePipeline("playing", true, false) {}
    ~Playing() override { endPipeline(); }

private:
    QvxResult implementPipeline() override
    {
        GstElement* const source = GstHelper::createElement(getPipeline(), "fakesrc");
        GstElement* const sink = GstHelper::createElement(getPipeline(), "fakesink");
        return gst_element_link(source, sink) ? SUCCESS : CREATE_FAILED;
    }
};

} // namespace

// Each round needs everything: elements, the SDK thread for the state message, and the log.
TEST(Core, StartsAgainAfterItsEnd)
{
    QvxCore::uninit(); // without a start: nothing happens
    const std::filesystem::path file = testing::TempDir() + std::to_string(getpid()) + "-sdk-core.log";
    for (int round = 0; round < 3; ++round) {
        ASSERT_EQ(QvxCore::init(LOG_LEVEL_WARNING, LOG_TYPE_DELAYED, file.c_str()), SUCCESS);
        EXPECT_EQ(QvxCore::init(LOG_LEVEL_DEBUG, LOG_TYPE_REALTIME, nullptr), SUCCESS); // changes nothing
        {
            Playing pipeline;
            ASSERT_EQ(pipeline.createPipeline(), SUCCESS);
            ASSERT_EQ(pipeline.runPipeline(), SUCCESS);
        }
        QVX_LOG(WARNING, "round %d", round);
        QVX_LOG(INFO, "too quiet");
        QvxCore::uninit();

        const auto lines = linesOf(file);
        ASSERT_EQ(lines.size(), 2u);
        EXPECT_THAT(lines[0],
                    ContainsRegex("^....-..-.. ..:..:..\\.... QvxCore: v1.35.5.4 Log Level: WARNING "
                                  "Log Type: DELAYED$"));
        EXPECT_THAT(lines[1], ContainsRegex("^\\[....-..-.. ..:..:..\\....\\] WARNING  \\[[0-9]+\\] "
                                            "Tester:TestBody:[0-9]+ round [0-2]$"));
    }
    std::filesystem::remove(file);
}

TEST(Log, GoesToStandardOutputWhenTheFileCannotBeOpened)
{
    testing::internal::CaptureStdout();
    Logger::start(static_cast<QvxLogLevel>(7), static_cast<QvxLogType>(2), "/no/such/folder/sdk.log");
    EXPECT_STREQ(levelName(Logger::getLevel()), "UNKNOWN");
    QVX_LOG(DEBUG2, "%s", std::string(1500, 'x').c_str());
    Logger::stop(true);
    QVX_LOG(ERROR, "after the end");
    const std::string output = testing::internal::GetCapturedStdout();
    EXPECT_THAT(output,
                ContainsRegex("WARNING  .*Logger:start:[0-9]+ Failed to open \"/no/such/folder/sdk.log\"! "
                              "Logs will be output to stdout.\n"));
    EXPECT_THAT(output, testing::HasSubstr(" " + std::string(1022, 'x') + "\n"));
    EXPECT_THAT(output, testing::Not(testing::HasSubstr("after the end")));
}

TEST(Log, EndsWhileOthersWrite)
{
    const std::filesystem::path file = testing::TempDir() + std::to_string(getpid()) + "-sdk-threads.log";
    std::atomic<bool> end = false;
    std::vector<std::thread> writers;
    for (int i = 0; i < 4; ++i)
        writers.emplace_back([&] {
            while (!end) QVX_LOG_AS("writer", WARNING, "line");
        });
    for (int round = 0; round < 20; ++round) {
        Logger::start(LOG_LEVEL_WARNING, LOG_TYPE_DELAYED, file);
        while (std::filesystem::file_size(file) == 0) std::this_thread::yield();
        Logger::stop(true);
    }
    end = true;
    for (auto& writer : writers) writer.join();
    for (const auto& line : linesOf(file)) ASSERT_THAT(line, testing::EndsWith(" line"));
    std::filesystem::remove(file);
}
