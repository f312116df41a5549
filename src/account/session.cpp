#include "account/handlers.h"
#include "base/error.h"
#include "billing/gateway.h"
#include "billing/wallet.h"
#include "store/app_data.h"
#include "store/data_folder.h"

namespace {

/// `hostedModels` of the application data: the models that the hosted account pays for, or null while the
/// user's own connections are in use.
void store_hosted_models(const DataLock& lock, Json models)
{
    const SharedJson stored = load_app_data(lock);
    if (json_equal(get_json_member(*stored, "hostedModels"), models)) return;
    Json document = *stored;
    document["hostedModels"] = std::move(models);
    save_app_data(lock, std::move(document));
}

Json read_usable_wallet(const AppState& state)
{
    try {
        return read_wallet(state);
    } catch (const InternalError&) {
        return nullptr;
    }
}

}

http::Response get_hosted_session(AppState& state, const http::Request&)
{
    const DataLock lock(state);
    const Json wallet = read_usable_wallet(state);
    return http::json(200,
        {{"account", get_json_member(wallet, "account")},
            {"configured", state.shared<BillingGateway>().address.has_value()},
            {"hosted", get_json_member(*load_app_data(lock), "hostedModels").is_array()}});
}

http::Response log_in(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    Json wallet = call_billing_gateway(state, "auth/login", {},
        Json{{"account", get_json_member(body, "account")}, {"password", get_json_member(body, "password")}});
    const std::string account = get_json_str(wallet, "account");
    if (account.empty() || get_json_str(wallet, "token").empty()) throw bad_request_error("登录信息不完整");
    wallet["origin"] = make_optional_json_string(state.shared<BillingGateway>().address);

    const DataLock lock(state);
    store_hosted_models(lock, nullptr);
    write_protected_json_file(lock, data_names::wallet, wallet);
    return http::json(200, {{"account", account}});
}

http::Response log_out(AppState& state, const http::Request&)
{
    std::string token;
    {
        const DataLock lock(state);
        token = get_json_str(read_usable_wallet(state), "token");
        store_hosted_models(lock, nullptr);
        write_protected_json_file(lock, data_names::wallet, nullptr);
        write_protected_json_file(lock, data_names::wallet_ledger, nullptr);
    }
    try {
        if (!token.empty()) call_billing_gateway(state, "auth/logout", token, Json::object());
    } catch (const ApiError&) {
        // Here the account is logged out, whatever the gateway says.
    }
    return http::json(200, Json::object());
}

http::Response choose_hosted_mode(AppState& state, const http::Request& request)
{
    if (!get_json_flag(request.json(), "hosted")) {
        store_hosted_models(DataLock(state), nullptr);
        return http::json(200, Json::object());
    }
    const std::string token = read_hosted_token(state);
    const Json summary = call_billing_gateway(state, "wallet/summary", token);
    const Json& models = get_json_array(summary, "models");
    if (models.empty()) throw bad_request_error("暂无可用托管模型");

    const DataLock lock(state);
    require_same_account(lock, token);
    store_hosted_models(lock, models);
    return http::json(200, Json::object());
}
