#include "billing/wallet.h"

#include "base/error.h"
#include "billing/gateway.h"
#include "store/data_folder.h"
#include "store/files.h"
#include "store/protect.h"

Json read_wallet(const AppState& state)
{
    const auto path = data_path(state, data_names::wallet);
    if (!identify_file(path)) return nullptr;
    Json wallet = parse_json(unprotect_bytes(read_file(path)));
    const Json& origin = get_json_member(wallet, "origin");
    const auto& gateway = state.shared<BillingGateway>().address;
    const bool issued_here = origin.is_string() ? gateway == origin.get_ref<const std::string&>() : !gateway;
    return issued_here ? std::move(wallet) : Json();
}

std::string read_hosted_token(const AppState& state)
{
    std::string token = get_json_str(read_wallet(state), "token");
    if (token.empty()) throw ApiError(401, "请登录托管账户");
    return token;
}

void require_same_account(const DataLock& lock, std::string_view token)
{
    if (read_hosted_token(lock.state()) != token) throw bad_request_error("账户已切换");
}

void write_protected_json_file(const DataLock& lock, std::string_view name, const Json& value)
{
    write_file_atomically(data_path(lock.state(), name), protect_bytes(json_value_to_string(value)));
}

Json fetch_wallet_summary(const AppState& state, std::int64_t days)
{
    const std::string token = read_hosted_token(state);
    return call_billing_gateway(state, "wallet/summary?days=" + std::to_string(days), token);
}
