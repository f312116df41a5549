#pragma once

#include <string>

/// To be called once on the main thread: its loop is how later changes of the settings are noticed.
void follow_proxy_settings();

/// The proxy that the desktop's settings name for an address; empty for none. From any thread.
std::string find_desktop_proxy(const std::string& address);
