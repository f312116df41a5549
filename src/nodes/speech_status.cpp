#include "nodes/speech_status.h"

#include <algorithm>

#include "base/error.h"
#include "providers/call.h"
#include "providers/refusal.h"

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

constexpr const char* unknown_refusal = "音色服务处理失败，请检查声音 API 配置、音频样本和音色 ID";

/// For the user: what to do about it, and what the service says.
std::string explain_refusal(std::int64_t code, const std::string& words)
{
    const auto known = std::ranges::find(refusals, code, &Refusal::code);
    if (known != std::end(refusals)) return words.empty() ? known->message : known->message + ("：" + words);
    return words.empty() ? unknown_refusal : "声音服务拒绝了请求：" + words;
}

}

void check_speech_service_status(const Json& reply, const UpstreamRoute& route, std::string_view refusal_code)
{
    const Json& status = get_json_member(reply, "base_resp");
    const auto code = as_signed(get_json_member(status, "status_code"));
    if (!code) throw ApiError(502, "服务未返回有效的音色结果");
    if (*code == 0) return;
    const std::string words = show_upstream_text(get_json_str(status, "status_msg"), route);
    if (is_unclear_failure(reply)) {
        throw UnclearFailure(
            502, "声音服务内部出错" + (words.empty() ? "" : "：" + words), error_code::upstream_uncertain);
    }
    throw ApiError(400, explain_refusal(*code, words), refusal_code);
}
