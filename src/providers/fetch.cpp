#include "providers/fetch.h"

#include <thread>

#include "base/error.h"
#include "base/hash.h"
#include "base/number.h"
#include "base/url.h"
#include "http/client.h"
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

std::string decode_data_url(std::string_view url, std::uint64_t limit)
{
    const std::size_t comma = url.find(',');
    if (comma == std::string_view::npos) throw failed("结果数据无效");
    const std::string_view data = url.substr(comma + 1);
    if (!url.substr(0, comma).ends_with(";base64") || data.size() > limit * 4 / 3 + 4) {
        throw failed("结果数据超过限制");
    }
    auto bytes = base64_decode(data);
    if (!bytes) throw failed("结果 Base64 无效");
    return std::move(*bytes);
}

}

std::string fetch_result_bytes(std::string_view ref, std::uint64_t limit, const FetchProgress& progress)
{
    if (ref.starts_with("data:")) return decode_data_url(ref, limit);

    const auto url = parse_http_url(ref);
    if (!url || !url->username.empty() || !url->password.empty()) throw failed("结果地址无效");

    std::string bytes;
    std::optional<std::uint64_t> total;
    // A film on a slow line takes as long as it takes.
    http::Call call{.url = url->text(), .timeout = 24h, .silence = 60s, .most_bytes = limit};
    call.on_head = [&](int status, const http::Headers& headers) {
        if (status < 200 || status > 299) throw PassingFailure(download_failed);
        total = parse_u64(headers.get("Content-Length").value_or(""));
        if (total && *total > limit) throw failed(too_large);
        bytes.reserve(total.value_or(0));
        if (progress) progress(0, total);
    };
    call.on_data = [&](std::string_view piece) {
        bytes += piece;
        if (progress) progress(bytes.size(), total);
        return true;
    };
    try {
        http::send(std::move(call));
        return unpack_answer(std::move(bytes), limit);
    } catch (const http::CallError& error) {
        if (error.failure == http::CallError::Failure::too_large) throw failed(too_large);
        throw PassingFailure(error.head_arrived ? "结果下载中断，已保留原任务供恢复" : download_failed);
    }
}

std::string fetch_only_result(std::string_view ref, std::uint64_t limit)
{
    const auto end = std::chrono::steady_clock::now() + 60s;
    for (auto pause = 250ms;; pause = std::min(pause * 2, 5000ms)) {
        try {
            return fetch_result_bytes(ref, limit);
        } catch (const PassingFailure&) {
            if (std::chrono::steady_clock::now() + pause > end) throw;
        }
        std::this_thread::sleep_for(pause);
    }
}
