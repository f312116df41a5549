#include "nodes/speech_status.h"

#include <algorithm>

#include "base/error.h"
#include "providers/call.h"

namespace {

constexpr const char* unauthorised = "声音 API 认证失败，请检查密钥与音色服务权限";
constexpr const char* unsupported = "当前 API 不支持音色管理，请配置支持该接口的服务";
constexpr const char* too_frequent = "音色请求过于频繁，请稍后重试";

struct Refusal {
    std::int64_t code;
    const char* message;
};

constexpr Refusal refusals[] = {
    {401, unauthorised},
    {403, unauthorised},
    {1004, unauthorised},
    {2049, unauthorised},
    {404, unsupported},
    {405, unsupported},
    {429, too_frequent},
    {1002, too_frequent},
    {1008, "声音 API 账户余额不足，请充值后重试"},
    {2013, "音色参数无效，请检查样本格式、时长和音色 ID 是否重复"},
    {2038, "当前账户尚未开通音色复刻权限，请先在 MiniMax 完成认证并开通权限"},
};

/// Unknown errors, timeouts and faults inside the service: the work may have been done.
constexpr std::int64_t unclear_codes[] = {1000, 1001, 1013, 1024, 1033};

}

void check_speech_service_status(const UpstreamRoute& route, const Json& reply, std::string_view refusal_code)
{
    const auto code = as_signed(get_json_member(get_json_member(reply, "base_resp"), "status_code"));
    if (!code) throw ApiError(502, "服务未返回有效的音色结果");
    if (*code == 0) return;
    const auto refusal = std::ranges::find(refusals, *code, &Refusal::code);
    if (refusal != std::end(refusals)) throw ApiError(400, refusal->message, refusal_code);
    std::string message = "音色服务处理失败，请检查声音 API 配置、音频样本和音色 ID";
    const std::string& words = get_json_str(reply["base_resp"], "status_msg");
    if (!words.empty()) message += "。服务回复：" + show_upstream_text(words, route);
    const bool is_unclear
        = !refusal_code.empty() && std::ranges::find(unclear_codes, *code) != std::end(unclear_codes);
    throw ApiError(400, message, is_unclear ? error_code::upstream_uncertain : refusal_code);
}
