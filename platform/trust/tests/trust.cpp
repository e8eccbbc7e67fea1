#include "platform/trust/trust.h"
#include "tests/harness/publisher.h"
#include <fstream>
#include <gtest/gtest.h>

using namespace vc::harness;
using namespace vc::trust;

TEST(Trust, AcceptsOnlyWhatThePublisherSigned)
{
    const Publisher publisher, release(&publisher), namesake;
    const Folder folder;
    const std::filesystem::path file = folder / "setup";
    std::string content(300'000, 'x');
    content += '\n';
    const auto signThenWrite = [&](const std::string& other) {
        publisher.sign(file);
        std::ofstream(file) << other;
    };
    const struct {
        const char* name;
        std::function<void()> prepare;
        Verdict verdict;
        std::filesystem::path trusted;
    } cases[] = {
        {"signed", [&] { publisher.sign(file); }, Verdict::Trusted},
        {"PEM, no certificate",
         [&] {
             publisher.sign(file, {"-outform", "PEM", "-nocerts"});
         },
         Verdict::Trusted},
        {"an issued certificate", [&] { release.sign(file); }, Verdict::Trusted},
        {"a pinned issued certificate", [&] { release.sign(file); }, Verdict::Trusted, release.certificate()},
        {"its issuer", [&] { publisher.sign(file); }, Verdict::WrongSigner, release.certificate()},
        {"same name, other key", [&] { namesake.sign(file); }, Verdict::WrongSigner},
        {"one byte changed", [&] { signThenWrite('y' + content.substr(1)); }, Verdict::Altered},
        {"cut off", [&] { signThenWrite(content.substr(0, 1000)); }, Verdict::Altered},
        {"line end changed", [&] { signThenWrite(content.substr(0, content.size() - 1) + "\r\n"); },
         Verdict::Altered},
        {"signature with content", [&] { publisher.sign(file, {"-nodetach"}); }, Verdict::NoSignature},
        {"error page as signature", [&] { std::ofstream(signatureOf(file)) << "<html>"; },
         Verdict::NoSignature},
        {"unsigned", [] {}, Verdict::NoSignature},
        {"no file", [&] { std::filesystem::remove(file); }, Verdict::NoFile},
        {"no certificate in the publisher's file", [&] { publisher.sign(file); }, Verdict::NoPublisher, file},
    };
    for (const auto& [name, prepare, verdict, trusted] : cases) {
        std::ofstream(file) << content;
        std::filesystem::remove(signatureOf(file));
        prepare();
        EXPECT_EQ(verify(file, trusted.empty() ? publisher.certificate() : trusted), verdict) << name;
    }
    EXPECT_EQ(verify(file, {}), Verdict::NoPublisher);
}
