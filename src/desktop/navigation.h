#pragma once

#include <string_view>

#include "desktop/state.h"

/// Whether the address lies on the program's own server. Compares texts: "localhost", https and another port
/// are foreign. A "blob:" address belongs where the address inside it does.
bool is_own_address(std::string_view address, std::string_view origin);

/// Whether the window may load the address: a page of the program. An outside page opens in the default
/// browser instead, everything else nowhere. Returns at once.
bool allow_navigation(NativeState& native, const std::string& address);

/// The address by which a new process of the view gets into the program: that of `page` with the session
/// token, or of the first page when `page` is not the program's own.
std::string entry_address(const AppState& app, std::string_view page = {});
