#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/json.h"
#include "store/state.h"

/// The hosted account's session. It lies in two files that only this user can open: the gateway's answer to
/// the login, and the last first page of the ledger.

/// The wallet; null when there is none or when another gateway issued it. Throws InternalError when the
/// file cannot be opened.
Json read_wallet(const AppState& state);

/// The secret that every call to the gateway carries. Throws ApiError 401 without a login.
std::string read_hosted_token(const AppState& state);

/// Throws ApiError 400 "账户已切换" when another account has logged in since the token was read, 401 when
/// none is logged in any more.
void require_same_account(const DataLock& lock, std::string_view token);

void write_protected_json_file(const DataLock& lock, std::string_view name, const Json& value);

/// What the gateway tells of balance, spending and models. Throws ApiError.
Json fetch_wallet_summary(const AppState& state, std::int64_t days);
