#include "platform/fetch/fetch.h"
#include "tests/harness/rtmp.h"
#include "tests/harness/web.h"
#include <csignal>
#include <fstream>
#include <future>
#include <gtest/gtest.h>
#include <sys/resource.h>

using namespace std::chrono_literals;
using namespace vc::fetch;
using namespace vc::harness;

namespace {

struct Fetch : testing::Test {
    Fetch()
    {
        for (int i = 0; i < 500'000; ++i) payload += std::to_string(i) + '\0';
    }

    std::size_t filesInFolder() const
    {
        return std::size_t(std::distance(std::filesystem::directory_iterator(folder.path()), {}));
    }

    WebService web;
    Folder folder;
    const std::filesystem::path file = folder / "setup";
    std::string payload;
};

TEST_F(Fetch, DeliversFormValuesAndHeadersUnaltered)
{
    web.on("/api", {.status = 201, .body = "made"});
    const std::string value = "name+tag@example.org 100%41 &=\nü";
    const Result result = perform({.url = web.url("/api?" + form({{"q", value}})),
                                   .headers = {formType, {"Authorization", "Bearer x"}},
                                   .body = form({{"a b", value}, {"large", payload}})});
    EXPECT_TRUE(result.ok()) << result.message;
    EXPECT_EQ(result.body, "made");
    const WebService::Request request = web.requests().at(0);
    EXPECT_EQ(request.method, "POST");
    EXPECT_EQ(request.headers.at("authorization"), "Bearer x");
    EXPECT_EQ(request.field("q"), value);
    EXPECT_EQ(request.field("a b"), value);
    EXPECT_TRUE(request.field("large") == payload);
}

TEST_F(Fetch, ReturnsTheBodyOfAnErrorAndBoundsMemory)
{
    web.on("/denied", {.status = 401, .body = "expired"});
    const Result denied = perform({.url = web.url("/denied"), .method = "DELETE"});
    EXPECT_EQ(denied.error, Error::Status);
    EXPECT_EQ(denied.status, 401);
    EXPECT_EQ(denied.body, "expired");
    EXPECT_EQ(web.requests().at(0).method, "DELETE");

    web.on("/large", {.body = payload});
    EXPECT_EQ(perform({.url = web.url("/large"), .maxBodySize = 1000}).error, Error::TooLarge);
}

TEST_F(Fetch, StreamsIntoANewFolderAndReportsProgress)
{
    std::ofstream(file) << payload;
    web.on("/moved", {.status = 302, .body = "elsewhere", .headers = {{"Location", "/setup"}}});
    for (const bool announced : {true, false}) {
        web.on("/setup", {.file = file, .announceLength = announced});
        Progress last;
        const std::filesystem::path copy = folder / "new/copy";
        const Result result =
            perform({.url = web.url("/moved"), .file = copy, .followRedirects = true, .maxBodySize = 10}, {},
                    [&](const Progress& progress) { last = progress; });
        ASSERT_TRUE(result.ok()) << result.message;
        EXPECT_TRUE(contents(copy) == payload);
        EXPECT_EQ(last.received, std::ssize(payload));
        EXPECT_EQ(last.total, announced ? std::optional(last.received) : std::nullopt);
    }
}

TEST_F(Fetch, AFailedDownloadLeavesOnlyTheOlderFile)
{
    const auto redirect = [](std::string to) {
        return WebService::Reply{.status = 302, .headers = {{"Location", to}}};
    };
    const struct {
        const char* name;
        WebService::Reply reply;
        Error error;
        Request request = {};
    } cases[] = {
        {"404", {.status = 404, .body = "<html>"}, Error::Status},
        {"503", {.status = 503}, Error::Status},
        {"204", {.status = 204}, Error::Status},
        {"a range that was not asked for", {.status = 206, .body = "part"}, Error::Status},
        {"a redirect that is not followed", redirect("/other"), Error::Status},
        {"a redirect loop", redirect("/setup"), Error::Redirect, {.followRedirects = true}},
        {"a redirect to a file", redirect("file:///etc/passwd"), Error::Redirect, {.followRedirects = true}},
        {"cut", {.body = payload, .cutAfter = 100'000}, Error::Interrupted},
        {"stalled", {.body = payload, .stallAfter = 100'000}, Error::Timeout, {.stallTimeout = 200ms}},
        {"silent", {.silent = true}, Error::Timeout, {.totalTimeout = 200ms}},
        {"a local address", {}, Error::BadRequest, {.url = "file:///etc/passwd"}},
        {"an injected header", {}, Error::BadRequest, {.headers = {{"Token", "x\r\nHost: y"}}}},
    };
    std::ofstream(file) << "older";
    for (auto [name, reply, error, request] : cases) {
        SCOPED_TRACE(name);
        web.on("/setup", reply);
        if (request.url.empty()) request.url = web.url("/setup");
        request.file = file;
        EXPECT_EQ(perform(request).error, error);
        EXPECT_EQ(contents(file), "older");
        EXPECT_EQ(filesInFolder(), 1u);
    }
}

TEST_F(Fetch, ReportsAFullDisk)
{
    web.on("/setup", {.body = payload});
    rlimit before{};
    getrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, SIG_IGN);
    // One byte short fails only when the last buffer is flushed.
    for (const rlim_t room : {rlim_t(1000), rlim_t(payload.size() - 1)}) {
        const rlimit limited{room, before.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limited);
        const Result result = perform({.url = web.url("/setup"), .file = file});
        setrlimit(RLIMIT_FSIZE, &before);
        EXPECT_EQ(result.error, Error::File);
        EXPECT_EQ(filesInFolder(), 0u);
    }
}

TEST_F(Fetch, StopEndsAStalledDownload)
{
    web.on("/setup", {.body = payload, .stallAfter = 100'000});
    std::stop_source stop;
    std::atomic<bool> receiving = false;
    auto result = std::async(std::launch::async, [&] {
        return perform({.url = web.url("/setup"), .file = file, .stallTimeout = 1h}, stop.get_token(),
                       [&](const Progress& progress) { receiving = progress.received > 0; });
    });
    EXPECT_TRUE(eventually([&] { return receiving.load(); }));
    EXPECT_FALSE(std::filesystem::exists(file));
    stop.request_stop();
    EXPECT_EQ(result.get().error, Error::Cancelled);
    EXPECT_EQ(filesInFolder(), 0u);
}

TEST_F(Fetch, TellsARefusedConnectionFromAnUntrustedCertificate)
{
    web.stop();
    EXPECT_EQ(perform({.url = web.url("/")}).error, Error::Unreachable);
    web.start();
    EXPECT_EQ(perform({.url = web.url("/")}).status, 404);

    const RtmpServer selfSigned({.tls = true});
    EXPECT_EQ(perform({.url = selfSigned.url().replace(0, 5, "https")}).error, Error::Tls);
}

} // namespace
