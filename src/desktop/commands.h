#pragma once

#include "desktop/state.h"

/// Fails with "无效的桌面请求" unless `page` is one of the program's own pages.
void check_desktop_caller(const NativeState& native, const std::string& page);

/// Does what the page asks for with `desktop_command` and returns the answer. Waits for dialogs, downloads
/// and exports, so it never runs on the main thread. Throws InternalError, whose message the page shows.
Json handle_desktop_command(NativeState& native, const PageCall& call);
