#pragma once

#include <string_view>

#include "desktop/state.h"

/// Whether the address lies on the program's own server. Compares texts: "localhost", https and another port
/// are foreign. A "blob:" address belongs where the address inside it does.
bool is_own_address(std::string_view address, std::string_view origin);

/// Whether the window may load the address. An outside page opens in the default browser instead, everything
/// else nowhere. Returns at once.
bool allow_navigation(NativeState& native, const std::string& address);
