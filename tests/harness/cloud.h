// The maker's cloud account service and the user's browser, which the program can sign in to and link
// streaming accounts with:
//
//   CloudService cloud;
//   cloud.install(configurationFolder);                       // writes endpoints.ini
//   const Browser browser;                                    // the user agrees to every page that is opened
//   cloud.on("/api/v2/qvx/login/", {.status = 500});          // replaces one answer
//   cloud.requests("/api/v2/qvx/streams/key/")
//
// There is one account, with `email` and `password`; refresh tokens can be used once. It has an account on
// every streaming platform, whose streams go to `rtmpUrl` with a new key each: "twitch-1", "google-2" and so
// on.
#pragma once
#include "process.h"
#include "web.h"
#include <set>

namespace vc::harness {

class CloudService : public WebService {
public:
    CloudService();
    ~CloudService() { stop(); }

    // The section [Cloud] of an endpoints.ini that leads to this service, also for China and for tests.
    std::string endpoints() const;
    void install(const std::filesystem::path& configurationFolder) const;

    const std::string email = "ada@example.org", password = "correct horse";
    const std::string clientSecret = "5ec7e7c11e47";
    std::string rtmpUrl = "rtmp://127.0.0.1/live";
    // The user has agreed before any page is opened, so that links take no time.
    bool agreedBefore = false;

    // Every password, token, key and secret that was sent or received so far. None may be found in logs.
    std::set<std::string> secrets() const;

private:
    void answerAccount();
    void answerPlatforms();

    std::string secret(const std::string& name);
    std::string tokens();
    bool knows(const std::string& token) const;

    mutable std::mutex m_stateMutex;
    std::set<std::string> m_secrets;
    std::set<std::string> m_refreshTokens; // not yet used
    std::set<std::string> m_agreed;        // ids of requests whose page the user has seen
    int m_count = 0;
};

// Puts an xdg-open on PATH that requests the page and otherwise does nothing.
class Browser {
public:
    Browser();
    ~Browser();

private:
    Folder m_folder;
    std::string m_path;
};

} // namespace vc::harness
