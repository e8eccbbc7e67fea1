#include "cloud.h"
#include <fstream>

namespace vc::harness {
namespace {

using Reply = WebService::Reply;
using Request = WebService::Request;

// Lists, objects and numbers are written as they are, everything else as text.
std::string json(const std::vector<std::pair<std::string, std::string>>& fields)
{
    std::string out;
    for (const auto& [name, value] : fields) {
        const bool raw = value.starts_with('[') || value.starts_with('{') ||
                         (!value.empty() && value.find_first_not_of("0123456789") == value.npos);
        out += (out.empty() ? "{\"" : ",\"") + name + "\":" + (raw ? value : '"' + value + '"');
    }
    return out + '}';
}

Reply refusal(int status, const std::string& message)
{
    return {status, json({{"code", "refused"},
                          {"data", json({{"status", std::to_string(status)}, {"message", message}})}})};
}

Reply success()
{
    return {.body = json({{"status", "success"}, {"message", "Done"}})};
}

std::string bearer(const Request& request)
{
    const auto header = request.headers.find("authorization");
    return header == request.headers.end() ? "" : header->second.substr(std::string("Bearer ").size());
}

// "/check/ID/" → "ID"
std::string lastSegment(std::string path)
{
    path.pop_back();
    return path.substr(path.rfind('/') + 1);
}

} // namespace

CloudService::CloudService()
{
    m_secrets = {password, clientSecret};
    answerAccount();
    answerPlatforms();
}

std::string CloudService::secret(const std::string& name)
{
    const std::lock_guard lock(m_stateMutex);
    const std::string value = name + '-' + std::to_string(++m_count);
    m_secrets.insert(value);
    if (name == "refresh") m_refreshTokens.insert(value);
    return value;
}

bool CloudService::knows(const std::string& token) const
{
    const std::lock_guard lock(m_stateMutex);
    return m_secrets.contains(token);
}

std::set<std::string> CloudService::secrets() const
{
    const std::lock_guard lock(m_stateMutex);
    return m_secrets;
}

std::string CloudService::tokens()
{
    return json({{"access_token", secret("access")},
                 {"refresh_token", secret("refresh")},
                 {"expires_in", "1900000000"},
                 {"user_id", "7"},
                 {"email", email},
                 {"username", "Ada"},
                 {"token_type", "Bearer"}});
}

void CloudService::answerAccount()
{
    on("/api/v2/qvx/login/", [this](const Request& request) -> Reply {
        if (request.field("email") != email) return refusal(400, "login_user_not_exist");
        if (request.field("password") != password) return refusal(400, "Wrong password");
        return {.body = tokens()};
    });
    on("/api/v2/qvx/token/refresh/", [this](const Request& request) -> Reply {
        std::unique_lock lock(m_stateMutex);
        if (!m_refreshTokens.erase(request.field("refresh_token").value_or("")))
            return refusal(401, "The token is invalid");
        lock.unlock();
        return {.body = tokens()};
    });
    on("/api/v2/qvx/user-profile/", [this](const Request& request) -> Reply {
        if (!knows(bearer(request))) return refusal(401, "The token is invalid");
        return {.body = json(
                    {{"name", "Ada L."}, {"email", email}, {"country", "tw"}, {"birthday", "1990-12-10"}})};
    });
    on("/api/v2/qvx/register/", success());
    on("/api/v2/qvx/logout/", success());

    const auto loginPage = [this](const Request& request) {
        const std::lock_guard lock(m_stateMutex);
        m_agreed.insert(request.field("request_id").value_or(""));
        return Reply{.body = "<html>Signed in</html>"};
    };
    for (const char* page : {"/tw/users/social/login", "/users/social/login", "/api/v2/qvx/authorize"})
        on(page, loginPage);
    on("/api/v2/qvxweb/oauth/token/", [this](const Request& request) -> Reply {
        std::unique_lock lock(m_stateMutex);
        if (!m_agreed.contains(request.field("request_id").value_or("")))
            return {404, json({{"data", json({{"code", "rest_not_found"}})}})};
        lock.unlock();
        return {.body = tokens()};
    });
}

void CloudService::answerPlatforms()
{
    on("/api/v2/qvx/authentication/request/id/", [this](const Request&) {
        return Reply{.body = json({{"request_id", secret("request")}})};
    });
    on("/api/v2/qvx/authentication/request/id/check/*", [this](const Request& request) -> Reply {
        std::unique_lock lock(m_stateMutex);
        if (!agreedBefore && !m_agreed.contains(lastSegment(request.path))) return refusal(404, "Not yet");
        lock.unlock();
        return {.body = tokens()};
    });
    std::string accounts, pages;
    for (const char* provider : {"FACEBOOK", "TWITCH", "GOOGLE", "SOOP", "KICK"})
        accounts += (accounts.empty() ? "" : ",") + json({{"id", std::string(provider) + "-id"},
                                                          {"provider", provider},
                                                          {"username", "Ada on " + std::string(provider)},
                                                          {"email", email}});
    on("/api/v2/qvx/platform/accounts/", {.body = json({{"accounts", '[' + accounts + ']'}})});
    for (const char* page : {"Kitchen", "Garden"})
        pages += (pages.empty() ? "" : ",") + json({{"id", std::string(page) + "-id"}, {"name", page}});
    on("/api/v2/qvx/pages/*", {.body = json({{"pages", '[' + pages + ']'}})});
    on("/api/v2/qvx/platform/token/", [this](const Request&) {
        return Reply{.body = json({{"access_token", secret("soop")}, {"refresh_token", secret("soop")}})};
    });

    on("/api/v2/qvx/streams/key/", [this](const Request& request) -> Reply {
        if (!knows(bearer(request))) return refusal(401, "The token is invalid");
        const std::string account = request.field("account_id").value_or("");
        const std::string provider = account.substr(0, account.find('-'));
        std::string name = provider;
        for (char& c : name) c = char(std::tolower(c));
        return {
            .body = json(
                {{"streams",
                  '[' + json({{"provider", provider}, {"rtmp_url", rtmpUrl}, {"stream_key", secret(name)}}) +
                      ']'}})};
    });
    on("/broad/rtmp", [this](const Request&) {
        return Reply{.body = json({{"data", json({{"rtmp", rtmpUrl}, {"key", secret("direct")}})}})};
    });
}

std::string CloudService::endpoints() const
{
    std::string text = "[Cloud]\nSoopAddress=" + url() + '\n';
    for (const char* name : {"GlobalAddress", "ChinaAddress", "TestAddress", "GlobalWebsite", "ChinaWebsite"})
        text += name + ('=' + url("/")) + '\n';
    for (const char* region : {"Global", "China"}) {
        text += region + ("ClientId=" + std::string(region)) + "-client\n";
        text += region + ("ClientSecret=" + clientSecret) + '\n';
    }
    for (const char* page : {"Global", "GlobalTest"})
        text += page + ("LoginPage=" + url("/tw/users/social/login")) + '\n';
    for (const char* page : {"China", "ChinaTest"})
        text += page + ("LoginPage=" + url("/users/social/login")) + '\n';
    return text;
}

void CloudService::install(const std::filesystem::path& configurationFolder) const
{
    std::ofstream(configurationFolder / "endpoints.ini") << endpoints();
}

Browser::Browser() : m_path(getenv("PATH"))
{
    std::ofstream(m_folder / "xdg-open") << R"(#!/bin/bash
url=${1#http://}; host=${url%%/*}
exec 3<>"/dev/tcp/${host%:*}/${host#*:}"
printf 'GET /%s HTTP/1.1\r\n\r\n' "${url#*/}" >&3
cat <&3 >/dev/null
)";
    std::filesystem::permissions(m_folder / "xdg-open", std::filesystem::perms::owner_all);
    setenv("PATH", (m_folder.path().string() + ':' + m_path).c_str(), 1);
}

Browser::~Browser()
{
    setenv("PATH", m_path.c_str(), 1);
}

} // namespace vc::harness
