#include "http/client.h"

#include <algorithm>
#include <cstdlib>
#include <exception>
#include <map>
#include <mutex>

#include <curl/curl.h>
#include <sys/socket.h>

#include "base/number.h"
#include "base/text.h"
#include "http/orders.h"
#include "http/proxy.h"

namespace http {

namespace {

using Clock = std::chrono::steady_clock;
using Failure = CallError::Failure;

std::string describe(Failure failure)
{
    switch (failure) {
    case Failure::bad_request:
        return "网络地址或请求头无效";
    case Failure::unreachable:
        return "无法连接服务器";
    case Failure::timeout:
        return "等待服务器超时";
    case Failure::too_large:
        return "响应过大";
    case Failure::cancelled:
        return "已取消";
    case Failure::broken_off:
        break;
    }
    return "连接中断";
}

constexpr int max_redirects = 10;
constexpr std::size_t max_idle_handles = 32;
constexpr std::uint64_t max_reserved_bytes = 256 << 20;

/// Headers that may follow a redirect to another server. Any other one may hold a key: its name is
/// the user's own choice.
constexpr std::string_view harmless_headers[] = {"accept", "accept-language", "content-type", "range"};

struct CurlFree {
    void operator()(CURL* handle) const { curl_easy_cleanup(handle); }
    void operator()(CURLU* url) const { curl_url_cleanup(url); }
    void operator()(curl_slist* list) const { curl_slist_free_all(list); }
    void operator()(curl_mime* form) const { curl_mime_free(form); }
};
template <class T>
using CurlPointer = std::unique_ptr<T, CurlFree>;

/// Scheme, host and port of an address; empty when it has none. Read by libcurl, since what counts is
/// where libcurl would send the keys.
std::string server_of(const std::string& address)
{
    const CurlPointer<CURLU> url(curl_url());
    if (curl_url_set(url.get(), CURLUPART_URL, address.c_str(), 0) != CURLUE_OK) return {};
    std::string server;
    for (const CURLUPart part : {CURLUPART_SCHEME, CURLUPART_HOST, CURLUPART_PORT}) {
        char* text = nullptr;
        if (curl_url_get(url.get(), part, &text, CURLU_DEFAULT_PORT) != CURLUE_OK) return {};
        server += ascii_lower(text) + " ";
        curl_free(text);
    }
    return server;
}

/// Programs that are started meanwhile must not hold the connection open.
curl_socket_t open_socket(void*, curlsocktype, curl_sockaddr* address)
{
    return ::socket(address->family, address->socktype | SOCK_CLOEXEC, address->protocol);
}

/// Handles that have finished a call and keep its connection open, by server.
class IdleHandles {
public:
    CurlPointer<CURL> take(const std::string& server)
    {
        static const CURLcode started = curl_global_init(CURL_GLOBAL_DEFAULT);
        if (started != CURLE_OK)
            throw InternalError("HTTP client: " + std::string(curl_easy_strerror(started)));

        const std::lock_guard lock(mutex_);
        const auto found = handles_.find(server);
        if (found == handles_.end()) return CurlPointer<CURL>(curl_easy_init());
        CurlPointer<CURL> handle = std::move(found->second);
        handles_.erase(found);
        return handle;
    }

    void put_back(const std::string& server, CurlPointer<CURL> handle)
    {
        curl_easy_reset(handle.get());
        const std::lock_guard lock(mutex_);
        if (handles_.size() == max_idle_handles) handles_.erase(handles_.begin());
        handles_.emplace(server, std::move(handle));
    }

    void forget(const std::string& server)
    {
        const std::lock_guard lock(mutex_);
        handles_.erase(server);
    }

private:
    std::mutex mutex_;
    std::multimap<std::string, CurlPointer<CURL>> handles_;
};

/// Lives as long as the process: calls may still run while it ends.
IdleHandles& idle_handles()
{
    static auto* const handles = new IdleHandles;
    return *handles;
}

/// One request and its answer, without redirects.
class Exchange {
public:
    Exchange(const Call& call, Clock::time_point end)
        : call_(call)
        , end_(end)
        , server_(server_of(call.url))
        , handle_(idle_handles().take(server_))
    {
    }

    /// Where the answer leads, when it is a redirect that is to be followed.
    std::optional<std::string> run(Answer& answer)
    {
        answer_ = &answer;
        set_options();
        set_headers();
        set_body();

        const CURLcode code = curl_easy_perform(handle_.get());
        if (thrown_) std::rethrow_exception(thrown_);
        if (code != CURLE_OK) {
            const CallError error = failure(code);
            // Where one connection went silent, the others may have died with the same network.
            if (error.timed_out) idle_handles().forget(server_);
            throw error;
        }
        if (!head_arrived_) take_file_head();

        char* text = nullptr;
        curl_easy_getinfo(handle_.get(), CURLINFO_EFFECTIVE_URL, &text);
        answer.url = text ? text : call_.url;
        std::optional<std::string> target;
        if (redirects_ && curl_easy_getinfo(handle_.get(), CURLINFO_REDIRECT_URL, &text) == CURLE_OK
            && text) {
            target = text;
        }
        form_.reset();
        idle_handles().put_back(server_, std::move(handle_));
        return target;
    }

private:
    template <class T>
    void set(CURLoption option, T value)
    {
        curl_easy_setopt(handle_.get(), option, value);
    }

    void set_options()
    {
        const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(end_ - Clock::now()).count();
        set(CURLOPT_URL, call_.url.c_str());
        set(CURLOPT_PROTOCOLS_STR, call_.allow_file ? "http,https,file" : "http,https");
        set(CURLOPT_PROXY, find_proxy(call_.url).c_str());
        set(CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(call_.connect_timeout.count()));
        set(CURLOPT_TIMEOUT_MS, static_cast<long>(std::max<std::int64_t>(left, 1)));
        // An answer may take minutes, and routers forget connections on which nothing moves.
        set(CURLOPT_TCP_KEEPALIVE, 1L);
        set(CURLOPT_ERRORBUFFER, error_text_);
        set(CURLOPT_NOSIGNAL, 1L);
        // Without it a hanging name lookup holds the call past its time limit.
        set(CURLOPT_QUICK_EXIT, 1L);
        set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
        set(CURLOPT_OPENSOCKETFUNCTION, &open_socket);
        if (const char* certificates = std::getenv("SSL_CERT_FILE")) set(CURLOPT_CAINFO, certificates);
        if (call_.paid) {
            // On a reused connection that closes without an answer libcurl sends a request again.
            set(CURLOPT_FRESH_CONNECT, 1L);
            set(CURLOPT_FORBID_REUSE, 1L);
        }
        set(CURLOPT_HEADERFUNCTION, &Exchange::on_header);
        set(CURLOPT_HEADERDATA, this);
        set(CURLOPT_WRITEFUNCTION, &Exchange::on_data);
        set(CURLOPT_WRITEDATA, this);
        if (call_.cancelled || call_.silence.count() > 0) {
            set(CURLOPT_NOPROGRESS, 0L);
            set(CURLOPT_XFERINFOFUNCTION, &Exchange::on_progress);
            set(CURLOPT_XFERINFODATA, this);
        }
    }

    void set_headers()
    {
        // Waiting for "100 Continue" costs a second with servers that don't know it.
        std::vector<std::string> lines{"Expect:"};
        const bool has_text = std::holds_alternative<std::string>(call_.body);
        if (has_text && !call_.headers.get("content-type")) lines.emplace_back("Content-Type:");
        for (const auto& [name, value] : call_.headers) {
            if (!is_header_text(value)) {
                throw CallError(Failure::bad_request, false,
                    "the header " + name + " holds characters that cannot be sent");
            }
            lines.push_back(value.empty() ? name + ";" : name + ": " + value);
        }
        for (const std::string& line : lines) {
            curl_slist* const longer = curl_slist_append(headers_.get(), line.c_str());
            headers_.release();
            headers_.reset(longer);
        }
        set(CURLOPT_HTTPHEADER, headers_.get());
    }

    void set_body()
    {
        if (const auto* text = std::get_if<std::string>(&call_.body)) {
            set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(text->size()));
            set(CURLOPT_POSTFIELDS, text->data());
        } else if (const auto* fields = std::get_if<std::vector<FormField>>(&call_.body)) {
            set_form(*fields);
        } else if (const auto* streamed = std::get_if<StreamedBody>(&call_.body)) {
            set(CURLOPT_POST, 1L);
            set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(streamed->size));
            set(CURLOPT_READFUNCTION, &Exchange::on_read);
            set(CURLOPT_READDATA, this);
        } else if (call_.method == "POST") {
            set(CURLOPT_POSTFIELDSIZE, 0L);
            set(CURLOPT_POSTFIELDS, "");
        }
        if (call_.method == "HEAD")
            set(CURLOPT_NOBODY, 1L);
        else
            set(CURLOPT_CUSTOMREQUEST, call_.method.c_str());
    }

    void set_form(const std::vector<FormField>& fields)
    {
        form_.reset(curl_mime_init(handle_.get()));
        for (const FormField& field : fields) {
            curl_mimepart* const part = curl_mime_addpart(form_.get());
            curl_mime_name(part, field.name.c_str());
            if (field.file_name) curl_mime_filename(part, field.file_name->c_str());
            if (field.content_type) curl_mime_type(part, field.content_type->c_str());
            const auto* shared = std::get_if<std::shared_ptr<const std::string>>(&field.content);
            const std::string& content = shared ? **shared : std::get<std::string>(field.content);
            auto* const reader = new ContentReader{content};
            curl_mime_data_cb(part, static_cast<curl_off_t>(content.size()), &ContentReader::read,
                &ContentReader::seek, &ContentReader::free, reader);
        }
        set(CURLOPT_MIMEPOST, form_.get());
    }

    /// Lets libcurl read a field where it lies.
    struct ContentReader {
        const std::string& content;
        std::size_t position = 0;

        static std::size_t read(char* target, std::size_t size, std::size_t count, void* self)
        {
            auto& reader = *static_cast<ContentReader*>(self);
            const std::size_t taken = reader.content.copy(target, size * count, reader.position);
            reader.position += taken;
            return taken;
        }
        static int seek(void* self, curl_off_t offset, int)
        {
            static_cast<ContentReader*>(self)->position = static_cast<std::size_t>(offset);
            return CURL_SEEKFUNC_OK;
        }
        static void free(void* self) { delete static_cast<ContentReader*>(self); }
    };

    /// Runs what a caller gave; its exceptions must not pass through libcurl.
    template <class Work>
    bool guarded(const Work& work)
    {
        try {
            return work();
        } catch (...) {
            thrown_ = std::current_exception();
            return false;
        }
    }

    static std::size_t on_read(char* target, std::size_t, std::size_t size, Exchange* self)
    {
        std::size_t count = CURL_READFUNC_ABORT;
        self->guarded([&] {
            count = std::get<StreamedBody>(self->call_.body).read(target, size);
            return true;
        });
        return count;
    }

    static std::size_t on_header(const char* data, std::size_t, std::size_t size, Exchange* self)
    {
        const bool goes_on = self->guarded([&] {
            self->take_header(trim({data, size}));
            return true;
        });
        return goes_on ? size : CURL_WRITEFUNC_ERROR;
    }

    void take_header(std::string_view line)
    {
        if (line.starts_with("HTTP/")) {
            answer_->headers = {};
            return;
        }
        const std::size_t colon = line.find(':');
        if (colon != std::string_view::npos) {
            answer_->headers.add(
                std::string(line.substr(0, colon)), std::string(trim(line.substr(colon + 1))));
        }
        if (!line.empty() || head_arrived_) return;

        long status = 0;
        curl_easy_getinfo(handle_.get(), CURLINFO_RESPONSE_CODE, &status);
        if (status >= 200) finish_head(static_cast<int>(status));
    }

    /// libcurl tells no head for a file.
    void take_file_head()
    {
        curl_off_t size = 0;
        curl_easy_getinfo(handle_.get(), CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &size);
        answer_->headers.add("content-length", std::to_string(size));
        finish_head(200);
    }

    void finish_head(int status)
    {
        answer_->status = status;
        head_arrived_ = true;
        if (moved_ >= 0)
            answer_->silence = std::chrono::duration_cast<std::chrono::seconds>(Clock::now() - moved_at_);
        redirects_ = call_.follow_redirects && !call_.paid
            && !std::holds_alternative<StreamedBody>(call_.body) && answer_->headers.get("location")
            && (status == 301 || status == 302 || status == 303 || status == 307 || status == 308);
        if (const auto size = parse_u64(answer_->headers.get("content-length").value_or(""));
            size && !call_.on_data) {
            answer_->body.reserve(std::min({*size, call_.max_bytes, max_reserved_bytes}));
        }
        if (call_.on_head && !redirects_) call_.on_head(status, answer_->headers);
    }

    static std::size_t on_data(const char* data, std::size_t, std::size_t size, Exchange* self)
    {
        return self->guarded([&] { return self->take_data({data, size}); }) ? size : CURL_WRITEFUNC_ERROR;
    }

    bool take_data(std::string_view piece)
    {
        if (!head_arrived_) take_file_head();
        received_ += piece.size();
        if (received_ > call_.max_bytes) {
            stopped_ = Failure::too_large;
            return false;
        }
        if (redirects_) return true;
        if (!call_.on_data) {
            answer_->body += piece;
            return true;
        }
        if (!call_.on_data(piece)) stopped_ = Failure::cancelled;
        return !stopped_;
    }

    static int on_progress(Exchange* self, curl_off_t, curl_off_t received, curl_off_t, curl_off_t sent)
    {
        const bool goes_on
            = self->guarded([&] { return !self->call_.cancelled || !self->call_.cancelled(); });
        if (!goes_on) self->stopped_ = Failure::cancelled;
        return goes_on && self->is_alive(received + sent) ? 0 : 1;
    }

    /// libcurl's own limit counts bytes for each second: a sign of life now and then is none to it.
    bool is_alive(curl_off_t moved)
    {
        const auto now = Clock::now();
        if (moved != moved_) {
            moved_ = moved;
            moved_at_ = now;
        }
        const bool is_silent = call_.silence.count() > 0 && now - moved_at_ > call_.silence;
        if (is_silent) stopped_ = Failure::timeout;
        return !is_silent;
    }

    CallError failure(CURLcode code) const
    {
        const char* const text = *error_text_ ? error_text_ : curl_easy_strerror(code);
        CallError error(stopped_.value_or(kind_of(code)), head_arrived_, text);
        error.timed_out = code == CURLE_OPERATION_TIMEDOUT || stopped_ == Failure::timeout;
        return error;
    }

    Failure kind_of(CURLcode code) const
    {
        // 0 until the request itself begins: what a proxy was asked before does not count.
        curl_off_t sent = 0;
        curl_easy_getinfo(handle_.get(), CURLINFO_PRETRANSFER_TIME_T, &sent);
        switch (code) {
        case CURLE_URL_MALFORMAT:
        case CURLE_UNSUPPORTED_PROTOCOL: // also for an answer without a head
            return sent ? Failure::broken_off : Failure::bad_request;
        case CURLE_OPERATION_TIMEDOUT:
            return sent ? Failure::timeout : Failure::unreachable;
        default:
            return sent ? Failure::broken_off : Failure::unreachable;
        }
    }

    const Call& call_;
    Clock::time_point end_;
    std::string server_;
    CurlPointer<CURL> handle_;
    CurlPointer<curl_slist> headers_;
    CurlPointer<curl_mime> form_;
    char error_text_[CURL_ERROR_SIZE] = "";

    Answer* answer_ = nullptr;
    bool head_arrived_ = false;
    bool redirects_ = false;
    std::uint64_t received_ = 0;
    curl_off_t moved_ = -1; // bytes in both directions at the last look
    Clock::time_point moved_at_;
    std::optional<Failure> stopped_;
    std::exception_ptr thrown_;
};

void follow(Call& call, int status, std::string target)
{
    const bool keeps_method
        = status == 307 || status == 308 || call.method == "HEAD" || (status != 303 && call.method != "POST");
    if (!keeps_method) {
        call.method = "GET";
        call.body = std::monostate();
        call.headers.remove("content-type");
    }
    if (server_of(target) != server_of(call.url)) {
        const Headers all = std::exchange(call.headers, {});
        for (const auto& [name, value] : all) {
            if (std::ranges::find(harmless_headers, ascii_lower(name)) != std::end(harmless_headers)) {
                call.headers.add(name, value);
            }
        }
    }
    call.url = std::move(target);
    call.allow_file = false;
}

}

StreamedBody stream_text(std::shared_ptr<const std::string> text)
{
    const std::uint64_t size = text->size();
    return {size, [text = std::move(text), at = std::size_t(0)](char* target, std::size_t size) mutable {
                const std::size_t count = text->copy(target, size, at);
                at += count;
                return count;
            }};
}

CallError::CallError(Failure failure, bool head_arrived, std::string log)
    : InternalError(describe(failure), LogText{std::move(log)})
    , failure(failure)
    , head_arrived(head_arrived)
{
}

Answer send(Call call)
{
    std::optional<OrderUnderWay> order;
    if (call.paid) order.emplace();
    const auto end = Clock::now() + call.timeout;
    for (int hop = 0; hop <= max_redirects; ++hop) {
        Answer answer;
        std::optional<std::string> target;
        try {
            target = Exchange(call, end).run(answer);
        } catch (CallError& error) {
            error.arrived = std::move(answer);
            throw;
        }
        if (!target) return answer;
        follow(call, answer.status, std::move(*target));
    }
    throw CallError(Failure::broken_off, true, "too many redirects");
}

}
