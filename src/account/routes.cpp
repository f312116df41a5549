#include "account/routes.h"

std::vector<http::Route> account_routes()
{
    return {
        {"GET", "/api/desktop/billing/session", http::not_built},
        {"POST", "/api/desktop/billing/login", http::not_built},
        {"POST", "/api/desktop/billing/logout", http::not_built},
        {"POST", "/api/desktop/billing/mode", http::not_built},
        {"GET", "/api/desktop/billing/summary", http::not_built},
        {"GET", "/api/desktop/billing/point-packs", http::not_built},
        {"GET", "/api/desktop/billing/ledger", http::not_built},
        {"POST", "/api/desktop/billing/topup-orders", http::not_built},
        {"GET", "/api/desktop/billing/topup-orders/{id}", http::not_built},
    };
}
