// The suite's HTTP client. A response goes into memory or is streamed into a file.
//
//   const auto reply = vc::fetch::perform({.url = api, .headers = {vc::fetch::formType},
//                                          .body = vc::fetch::form({{"os", "6"}})});
//   const auto saved = vc::fetch::perform({.url = package, .file = folder / "setup"}, stopToken, onProgress);
//
// perform() blocks, and any number of threads may call it at once. Qt code uses ui/WebRequest.h instead.
// Only http and https are spoken, certificates are always checked, and nothing is logged. Requests go through
// the proxy that the environment or the desktop's settings name.
#pragma once
#include "platform/api.h"
#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

namespace vc::fetch {

using Field = std::pair<std::string, std::string>;

struct Request {
    std::string url;
    std::string method; // Empty means GET, or POST if there is a body.
    std::vector<Field> headers;
    std::optional<std::string> body;
    // Streams the response into "<file>.part" and renames it once all of it has arrived with status 200, or
    // 206 if the request has a Range header. Any failure removes the partial file and leaves an older `file`
    // untouched. Missing folders are created.
    std::filesystem::path file;
    // Follows up to 20 redirects, but never from https to http.
    bool followRedirects = false;
    // Gives up when nothing has been sent or received for this long.
    std::chrono::milliseconds stallTimeout = std::chrono::seconds(30);
    std::optional<std::chrono::milliseconds> totalTimeout;
    // The limit for a response that is kept in memory.
    std::size_t maxBodySize = 16 << 20;
};

enum class Error {
    None,
    BadRequest,  // not an http or https address, or a line break in a header
    Unreachable, // unknown host, connection refused, no network
    Tls,
    Timeout,
    Interrupted, // the connection broke, or the response is not HTTP
    Status,      // the server answered, but not with success: see Result::status
    Redirect,    // too many redirects, or one to a forbidden address
    TooLarge,
    File, // cannot be written
    Cancelled,
};

struct [[nodiscard]] Result {
    Error error = Error::None;
    int status = 0;      // 0 without a response
    std::string body;    // also with Error::Status, even if a file was requested
    std::string message; // the cause in English, for logs; holds no path or query of the address

    bool ok() const { return error == Error::None; }
};

struct Progress {
    std::int64_t sent = 0;
    std::int64_t received = 0;         // stays 0 for an error page
    std::optional<std::int64_t> total; // of the response, if the server announced it

    bool operator==(const Progress&) const = default;
};

// `onProgress` runs on the calling thread, at most ten times a second and once more at the end of a
// successful transfer. A stop request ends the call at once, even while it waits for the network.
VC_API Result perform(const Request& request, std::stop_token stop = {},
                      const std::function<void(const Progress&)>& onProgress = {});

// Encodes fields as a form body or a query. All but unreserved characters are escaped, including + and %.
VC_API std::string form(const std::vector<Field>& fields);
inline const Field formType{"Content-Type", "application/x-www-form-urlencoded"};

} // namespace vc::fetch
