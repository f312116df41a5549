#include "account/routes.h"

#include "account/handlers.h"

std::vector<http::Route> account_routes()
{
    return {
        {"GET", "/api/desktop/billing/session", get_hosted_session},
        {"POST", "/api/desktop/billing/login", log_in},
        {"POST", "/api/desktop/billing/logout", log_out},
        {"POST", "/api/desktop/billing/mode", choose_hosted_mode},
        {"GET", "/api/desktop/billing/summary", get_wallet_summary},
        {"GET", "/api/desktop/billing/point-packs", list_point_packs},
        {"GET", "/api/desktop/billing/ledger", get_ledger_page},
        {"POST", "/api/desktop/billing/topup-orders", create_topup_order},
        {"GET", "/api/desktop/billing/topup-orders/{id}", get_topup_order},
    };
}
