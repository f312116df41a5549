#include "providers/fetch.h"

#include <algorithm>
#include <thread>

#include "base/error.h"
#include "base/hash.h"
#include "base/number.h"
#include "base/url.h"
#include "http/client.h"
#include "providers/call.h"
#include "providers/unpack.h"

namespace {

using namespace std::chrono_literals;

constexpr const char* download_failed = "结果下载失败，已保留原任务供恢复";
constexpr const char* too_large = "结果文件超过大小限制";

ApiError failed(const char* message)
{
    return {502, message};
}

/// One that may be over the next time.
class PassingFailure : public ApiError {
public:
    explicit PassingFailure(const char* message)
        : ApiError(failed(message))
    {
    }
};

/// Base64 in its strict form. Some services break it into lines, use its form for addresses, or leave the
/// padding out.
std::string plain_base64(std::string_view text)
{
    std::string plain;
    plain.reserve(text.size() + 3);
    for (const char c : text) {
        if (c == '-')
            plain += '+';
        else if (c == '_')
            plain += '/';
        else if (c != '\r' && c != '\n')
            plain += c;
    }
    while (plain.size() % 4 > 1) plain += '=';
    return plain;
}

std::string decode_data_url(std::string_view url, std::uint64_t limit)
{
    const std::size_t comma = url.find(',');
    if (comma == std::string_view::npos) throw failed("结果数据无效");
    if (!url.substr(0, comma).ends_with(";base64")) throw failed("结果数据超过限制");
    auto bytes = base64_decode(plain_base64(url.substr(comma + 1)));
    if (!bytes) throw failed("结果 Base64 无效");
    if (bytes->size() > limit) throw failed("结果数据超过限制");
    return std::move(*bytes);
}

bool is_on_server_of(const UpstreamRoute& route, const Url& url)
{
    const auto connection = parse_http_url(route.base);
    return connection && connection->origin() == url.origin();
}

}

void fetch_result(std::string_view ref, std::uint64_t limit, const UpstreamRoute* route,
    const std::function<void(std::string_view)>& take, const FetchProgress& progress)
{
    if (ref.starts_with("data:")) return take(decode_data_url(ref, limit));

    const auto url = parse_http_url(ref);
    if (!url || !url->username.empty() || !url->password.empty()) throw failed("结果地址无效");

    std::uint64_t received = 0;
    std::optional<std::uint64_t> total;
    AnswerUnpacker unpacker(limit, take);
    // A film on a slow line takes as long as it takes.
    http::Call call{.url = url->text(), .timeout = 24h, .silence = 60s, .max_bytes = limit};
    if (route && is_on_server_of(*route, *url)) apply_route_headers(call, *route);
    call.on_head = [&](int status, const http::Headers& headers) {
        if (status < 200 || status > 299) throw PassingFailure(download_failed);
        total = parse_u64(headers.get("Content-Length").value_or(""));
        if (total && *total > limit) throw failed(too_large);
        if (progress) progress(0, total);
    };
    call.on_data = [&](std::string_view piece) {
        unpacker.take(piece);
        received += piece.size();
        if (progress) progress(received, total);
        return true;
    };
    try {
        http::send(std::move(call));
        unpacker.finish();
    } catch (const http::CallError& error) {
        if (error.failure == http::CallError::Failure::too_large) throw failed(too_large);
        throw PassingFailure(error.head_arrived ? "结果下载中断，已保留原任务供恢复" : download_failed);
    }
}

std::string fetch_result_bytes(
    std::string_view ref, std::uint64_t limit, const UpstreamRoute* route, const FetchProgress& progress)
{
    std::string bytes;
    fetch_result(ref, limit, route, [&](std::string_view piece) { bytes += piece; }, progress);
    return bytes;
}

std::string fetch_only_result(std::string_view ref, std::uint64_t limit, const UpstreamRoute* route)
{
    const auto end = std::chrono::steady_clock::now() + 60s;
    for (auto pause = 250ms;; pause = std::min(pause * 2, 5000ms)) {
        try {
            return fetch_result_bytes(ref, limit, route);
        } catch (const PassingFailure&) {
            if (std::chrono::steady_clock::now() + pause > end) throw;
        }
        std::this_thread::sleep_for(pause);
    }
}
