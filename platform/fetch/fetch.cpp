#include "platform/fetch/fetch.h"
#include "platform/fetch/proxy.h"
#include "platform/handle.h"
#include <algorithm>
#include <cstdio>
#include <curl/curl.h>
#include <mutex>
#include <strings.h>
#include <utility>

namespace vc::fetch {
namespace {

using Clock = std::chrono::steady_clock;
constexpr std::chrono::milliseconds progressInterval(100);

// A file that gets its final name only from commit().
class PartialFile {
public:
    explicit PartialFile(const std::filesystem::path& target)
        : target_(target), partial_(target.string() + ".part")
    {
        std::error_code ignored;
        std::filesystem::create_directories(target.parent_path(), ignored);
        // A leftover may be a link, which must not be followed.
        std::filesystem::remove(partial_, ignored);
        stream_ = std::fopen(partial_.c_str(), "wbxe");
        check(stream_);
    }

    ~PartialFile()
    {
        if (stream_) std::fclose(stream_);
        std::error_code ignored;
        std::filesystem::remove(partial_, ignored);
    }

    PartialFile(const PartialFile&) = delete;
    PartialFile& operator=(const PartialFile&) = delete;

    bool write(std::string_view data)
    {
        return check(std::fwrite(data.data(), 1, data.size(), stream_) == data.size());
    }

    bool commit()
    {
        return check(std::fclose(std::exchange(stream_, nullptr)) == 0 &&
                     std::rename(partial_.c_str(), target_.c_str()) == 0);
    }

    std::error_code error() const { return error_; }

private:
    bool check(bool succeeded)
    {
        if (!succeeded) error_ = {errno, std::generic_category()};
        return succeeded;
    }

    const std::filesystem::path target_, partial_;
    std::FILE* stream_ = nullptr;
    std::error_code error_;
};

bool startsWithNoCase(const std::string& text, std::string_view prefix)
{
    return strncasecmp(text.c_str(), prefix.data(), prefix.size()) == 0;
}

bool isWellFormed(const Request& request)
{
    const auto isOneLine = [](const std::string& text) {
        return text.find_first_of(std::string_view("\r\n\0", 3)) == std::string::npos;
    };
    return (startsWithNoCase(request.url, "http://") || startsWithNoCase(request.url, "https://")) &&
           isOneLine(request.url) && isOneLine(request.method) &&
           std::ranges::all_of(request.headers,
                               [&](const Field& header) { return isOneLine(header.first + header.second); });
}

Error classify(CURLcode code, bool redirected)
{
    switch (code) {
    case CURLE_URL_MALFORMAT:
    case CURLE_UNSUPPORTED_PROTOCOL:
        if (redirected) return Error::Redirect;
        // libcurl also reports a response that is not HTTP as an unsupported protocol.
        return code == CURLE_URL_MALFORMAT ? Error::BadRequest : Error::Interrupted;
    case CURLE_TOO_MANY_REDIRECTS:
        return Error::Redirect;
    case CURLE_COULDNT_RESOLVE_PROXY:
    case CURLE_COULDNT_RESOLVE_HOST:
    case CURLE_COULDNT_CONNECT:
        return Error::Unreachable;
    case CURLE_SSL_CONNECT_ERROR:
    case CURLE_SSL_CACERT_BADFILE:
    case CURLE_PEER_FAILED_VERIFICATION:
        return Error::Tls;
    case CURLE_OPERATION_TIMEDOUT:
        return Error::Timeout;
    default:
        return Error::Interrupted;
    }
}

class Transfer {
public:
    Transfer(const Request& request, const std::function<void(const Progress&)>& onProgress)
        : request_(request), onProgress_(onProgress)
    {
    }

    Result run(const std::stop_token& stop)
    {
        if (!request_.file.empty() && file_.emplace(request_.file).error()) return fileFailure();
        if (!easy_ || !multi_) return failure(Error::Unreachable, "libcurl cannot be initialised");
        configure();
        if (const std::string proxy = desktopProxy(request_.url, stop); !proxy.empty())
            set(CURLOPT_PROXY, proxy.c_str());
        curl_multi_add_handle(multi_.get(), easy_.get());
        const CURLcode code = pump(stop);
        curl_multi_remove_handle(multi_.get(), easy_.get());

        if (stop.stop_requested()) return failure(Error::Cancelled, "Cancelled");
        if (file_ && file_->error()) return fileFailure();
        if (code != CURLE_OK && !tooLarge_)
            return failure(classify(code, status() / 100 == 3), curl_easy_strerror(code));
        if (!accepted())
            return {Error::Status, status(), std::move(body_), "HTTP status " + std::to_string(status())};
        if (tooLarge_) return failure(Error::TooLarge, "The response is too large");
        if (file_ && !file_->commit()) return fileFailure();
        if (onProgress_) onProgress_(progress());
        return {Error::None, status(), std::move(body_)};
    }

private:
    template <class T>
    void set(CURLoption option, T value)
    {
        curl_easy_setopt(easy_.get(), option, value);
    }

    template <class T>
    T info(CURLINFO what) const
    {
        T value{};
        curl_easy_getinfo(easy_.get(), what, &value);
        return value;
    }

    void addHeader(const std::string& line)
    {
        headers_.reset(curl_slist_append(headers_.release(), line.c_str()));
    }

    void configure()
    {
        set(CURLOPT_URL, request_.url.c_str());
        set(CURLOPT_PROTOCOLS_STR, "http,https");
        set(CURLOPT_REDIR_PROTOCOLS_STR, startsWithNoCase(request_.url, "https") ? "https" : "http,https");
        set(CURLOPT_FOLLOWLOCATION, long(request_.followRedirects));
        set(CURLOPT_MAXREDIRS, 20L);
        set(CURLOPT_USERAGENT, "Vireocast");
        set(CURLOPT_NOSIGNAL, 1L);
        // Without this, cancelling waits for a name lookup that is under way.
        set(CURLOPT_QUICK_EXIT, 1L);
        set(CURLOPT_BUFFERSIZE, 256L * 1024);
        if (request_.totalTimeout) set(CURLOPT_TIMEOUT_MS, long(request_.totalTimeout->count()));
        if (request_.body) {
            set(CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(request_.body->size()));
            set(CURLOPT_POSTFIELDS, request_.body->data());
        }
        if (request_.method == "HEAD") set(CURLOPT_NOBODY, 1L);
        if (!request_.method.empty()) set(CURLOPT_CUSTOMREQUEST, request_.method.c_str());
        // Suppresses "Expect: 100-continue", which delays large uploads.
        addHeader("Expect:");
        for (const auto& [name, value] : request_.headers) {
            addHeader(name + ": " + value);
            ranged_ |= strcasecmp(name.c_str(), "Range") == 0;
        }
        set(CURLOPT_HTTPHEADER, headers_.get());
        set(CURLOPT_WRITEDATA, this);
        set(
            CURLOPT_WRITEFUNCTION, +[](char* data, size_t, size_t size, void* self) {
                return static_cast<Transfer*>(self)->receive({data, size}) ? size : CURL_WRITEFUNC_ERROR;
            });
    }

    // Runs the transfer until it ends, stalls or is stopped.
    CURLcode pump(const std::stop_token& stop)
    {
        const std::stop_callback wake(stop, [this] { curl_multi_wakeup(multi_.get()); });
        Clock::time_point lastActivity = Clock::now(), nextReport;
        std::int64_t traffic = 0;
        Progress reported;
        while (!stop.stop_requested()) {
            int count = 0;
            if (curl_multi_perform(multi_.get(), &count) != CURLM_OK) return CURLE_FAILED_INIT;
            if (const CURLMsg* done = curl_multi_info_read(multi_.get(), &count)) return done->data.result;

            const Clock::time_point now = Clock::now();
            const Progress current = progress();
            const std::int64_t bytes =
                current.sent + info<long>(CURLINFO_HEADER_SIZE) + info<curl_off_t>(CURLINFO_SIZE_DOWNLOAD_T);
            if (std::exchange(traffic, bytes) != bytes) lastActivity = now;
            if (now - lastActivity > request_.stallTimeout) return CURLE_OPERATION_TIMEDOUT;
            if (onProgress_ && current != reported && now >= nextReport) {
                onProgress_(reported = current);
                nextReport = now + progressInterval;
            }
            curl_multi_poll(multi_.get(), nullptr, 0, int(progressInterval.count()), nullptr);
        }
        return CURLE_ABORTED_BY_CALLBACK;
    }

    bool receive(std::string_view data)
    {
        if (file_ && accepted()) return file_->write(data);
        tooLarge_ = body_.size() + data.size() > request_.maxBodySize;
        if (!tooLarge_) body_ += data;
        return !tooLarge_;
    }

    Progress progress() const
    {
        Progress progress{.sent = info<curl_off_t>(CURLINFO_SIZE_UPLOAD_T)};
        if (!accepted()) return progress;
        progress.received = info<curl_off_t>(CURLINFO_SIZE_DOWNLOAD_T);
        if (const auto total = info<curl_off_t>(CURLINFO_CONTENT_LENGTH_DOWNLOAD_T); total >= 0)
            progress.total = total;
        return progress;
    }

    int status() const { return int(info<long>(CURLINFO_RESPONSE_CODE)); }

    bool accepted() const
    {
        if (!file_) return status() / 100 == 2;
        return status() == 200 || (status() == 206 && ranged_);
    }

    Result failure(Error error, std::string message) const
    {
        return {error, status(), {}, std::move(message)};
    }
    Result fileFailure() const { return failure(Error::File, file_->error().message()); }

    const Request& request_;
    const std::function<void(const Progress&)>& onProgress_;
    Handle<curl_slist, curl_slist_free_all> headers_;
    const Handle<CURLM, curl_multi_cleanup> multi_{curl_multi_init()};
    const Handle<CURL, curl_easy_cleanup> easy_{curl_easy_init()};
    std::optional<PartialFile> file_;
    std::string body_;
    bool ranged_ = false;
    bool tooLarge_ = false;
};

void appendEscaped(std::string& out, const std::string& text)
{
    constexpr std::string_view unreserved =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-._~";
    constexpr std::string_view hex = "0123456789ABCDEF";
    for (const unsigned char c : text) {
        if (unreserved.find(char(c)) != std::string_view::npos)
            out += char(c);
        else
            out += {'%', hex[c >> 4], hex[c & 15]};
    }
}

} // namespace

Result perform(const Request& request, std::stop_token stop,
               const std::function<void(const Progress&)>& onProgress)
{
    if (!isWellFormed(request)) return {.error = Error::BadRequest, .message = "Invalid address or header"};
    static std::once_flag initialised;
    std::call_once(initialised, [] { curl_global_init(CURL_GLOBAL_DEFAULT); });
    return Transfer(request, onProgress).run(stop);
}

std::string form(const std::vector<Field>& fields)
{
    std::string out;
    for (const auto& [name, value] : fields) {
        if (!out.empty()) out += '&';
        appendEscaped(out, name);
        out += '=';
        appendEscaped(out, value);
    }
    return out;
}

} // namespace vc::fetch
