#include <algorithm>

#include "account/handlers.h"
#include "base/error.h"
#include "base/hash.h"
#include "base/number.h"
#include "base/text.h"
#include "billing/gateway.h"
#include "billing/wallet.h"
#include "store/data_folder.h"
#include "store/files.h"
#include "store/protect.h"

namespace {

http::Response ask_wallet(
    const AppState& state, const std::string& path, const std::optional<Json>& body = std::nullopt)
{
    const std::string token = read_hosted_token(state);
    return http::json(200, call_billing_gateway(state, path, token, body));
}

std::uint32_t read_page(const http::Request& request)
{
    std::uint32_t page = 1;
    for (const auto& [name, value] : request.query()) {
        const auto number = parse_u32_text(value);
        if (!number) throw http::Refusal{400, "The query takes whole numbers only"};
        if (name == "page") page = *number;
    }
    return page;
}

/// The page that was kept for this account, marked as `cached`; nothing when there is none.
std::optional<Json> read_kept_page(const AppState& state, const std::string& key)
{
    const auto path = data_path(state, data_names::wallet_ledger);
    std::string stored;
    try {
        stored = read_file(path);
    } catch (const InternalError&) {
        return std::nullopt;
    }
    const std::string text = unprotect_bytes(stored);
    try {
        const Json cache = parse_json(text);
        Json page = get_json_member(cache, "data");
        if (get_json_str(cache, "key") != key || !(page.is_object() || page.is_null())) return std::nullopt;
        page["cached"] = true;
        return page;
    } catch (const InternalError&) {
        return std::nullopt;
    }
}

}

http::Response get_wallet_summary(AppState& state, const http::Request&)
{
    return http::json(200, fetch_wallet_summary(state, 7));
}

http::Response list_point_packs(AppState& state, const http::Request&)
{
    return ask_wallet(state, "wallet/point-packs");
}

http::Response get_ledger_page(AppState& state, const http::Request& request)
{
    const std::uint32_t number = read_page(request);
    const std::string token = read_hosted_token(state), key = sha256_hex(token);
    Json page;
    try {
        page = call_billing_gateway(state, "wallet/ledger?page=" + std::to_string(number), token);
    } catch (const ApiError& failure) {
        if (number != 1) throw;
        const DataLock lock(state);
        require_same_account(lock, token);
        if (failure.status() < 500 || failure.status() > 599) throw;
        const auto kept = read_kept_page(state, key);
        if (!kept) throw;
        return http::json(200, *kept);
    }
    if (number == 1) {
        const DataLock lock(state);
        require_same_account(lock, token);
        write_protected_json_file(lock, data_names::wallet_ledger, {{"data", page}, {"key", key}});
    }
    return http::json(200, page);
}

http::Response create_topup_order(AppState& state, const http::Request& request)
{
    return ask_wallet(state, "wallet/topup-orders", request.json());
}

http::Response get_topup_order(AppState& state, const http::Request& request)
{
    const std::string& id = request.path("id");
    if (!std::ranges::all_of(id, [](char c) { return is_alphanumeric(c) || c == '-'; })) {
        throw bad_request_error("订单编号无效");
    }
    return ask_wallet(state, "wallet/topup-orders/" + id);
}
