#include "providers/adai/login.h"

#include <algorithm>
#include <chrono>
#include <mutex>
#include <optional>
#include <unordered_map>

#include "base/hash.h"
#include "base/text.h"
#include "base/url.h"
#include "providers/auth_headers.h"
#include "providers/call.h"

namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::seconds;

struct Token {
    std::string text;
    Clock::time_point expires;
};

class AdaiTokenCache {
public:
    std::optional<std::string> find(const std::string& key)
    {
        const std::lock_guard lock(mutex_);
        const auto token = tokens_.find(key);
        if (token == tokens_.end() || Clock::now() >= token->second.expires) return std::nullopt;
        return token->second.text;
    }

    void store(const std::string& key, std::string text, seconds lifetime)
    {
        const std::lock_guard lock(mutex_);
        tokens_.insert_or_assign(key, Token{std::move(text), Clock::now() + lifetime});
    }

    void forget(const std::string& key)
    {
        const std::lock_guard lock(mutex_);
        tokens_.erase(key);
    }

private:
    std::mutex mutex_;
    std::unordered_map<std::string, Token> tokens_;
};

std::string cache_key(const UpstreamRoute& route)
{
    return sha256_hex(route.base + "\n" + route.api_key);
}

http::Answer send_login(http::Call call)
{
    call.timeout = seconds(30);
    return send_upstream(std::move(call), upstream_rejected_error("ADAI 登录失败，请稍后重试"));
}

/// Asks the older way first, with the key in the address, and the newer way when that is refused.
Json ask_for_token(const UpstreamRoute& route)
{
    const std::string url = join_api_url(route.base, "/v1/token");
    http::Answer answer
        = send_login({.url = url + "?key=" + form_encode(route.api_key) + "&userId=&secret="});
    if (answer.status < 200 || answer.status > 299) {
        answer = send_login({.method = "POST",
            .url = url,
            .headers = {{"Content-Type", "application/json"}},
            .body = json_value_to_string({{"api_key", route.api_key}}),
            .follow_redirects = false}); // the key would travel on
    }
    return read_upstream_response(std::move(answer), route);
}

/// A token is given up a minute before it expires, and after a day at the latest.
seconds token_lifetime(const Json& data)
{
    const auto expires_in = as_unsigned(get_json_member(data, "expires_in")).value_or(0);
    if (expires_in <= 60) return seconds(300);
    return seconds(std::min<std::uint64_t>(expires_in - 60, 86'400));
}

}

UpstreamRoute login_adai(const AppState& state, const UpstreamRoute& route)
{
    auto& tokens = state.shared<AdaiTokenCache>();
    std::optional<std::string> token = tokens.find(cache_key(route));
    if (!token) {
        const Json reply = before_order([&] { return ask_for_token(route); });
        if (!is_adai_success(reply)) {
            throw upstream_rejected_error(as_unsigned(get_json_member(reply, "code")) == 201
                    ? "ADAI API Key 无效或已过期，请重新复制完整密钥"
                    : adai_error_message(reply, route));
        }
        const Json& data = get_json_member(reply, "data");
        token = get_trimmed_str(get_json_member(data, "token"));
        if (token->empty()) throw upstream_rejected_error("ADAI 登录响应缺少 token");
        tokens.store(cache_key(route), *token, token_lifetime(data));
    }
    UpstreamRoute signed_in = route;
    signed_in.api_key = *token;
    signed_in.auth_headers = build_auth_headers(nullptr, *token, "", signed_in.base);
    signed_in.former_keys.push_back(route.api_key);
    return signed_in;
}

Json with_adai_token(
    const AppState& state, const UpstreamRoute& route, const std::function<Json(const UpstreamRoute&)>& work)
{
    const UpstreamRoute signed_in = login_adai(state, route);
    try {
        return work(signed_in);
    } catch (const ApiError& error) {
        // Providers have many codes for a stale token, so every refusal counts as one.
        if (error.code() == error_code::upstream_rejected) {
            state.shared<AdaiTokenCache>().forget(cache_key(route));
        }
        throw;
    }
}

bool is_adai_success(const Json& reply)
{
    return get_json_flag(reply, "success") || as_unsigned(get_json_member(reply, "code")) == 200;
}

std::string adai_error_message(const Json& reply, const UpstreamRoute& route)
{
    const std::string* const text = find_json_text(reply, {"/message", "/Message", "/msg"});
    if (text && !trim(*text).empty()) return show_upstream_text(*text, route);
    return show_upstream_text(
        "创建 ADAI 任务失败（代码 " + json_value_to_string(get_json_member(reply, "code")) + "）", route);
}
