#pragma once

#include <string>

/// Addresses of providers that no connection names: a member of hosts.json. The file that
/// LUMETRA_PROVIDER_HOSTS names has the same form, and its members take the place of the built-in ones.
/// Throws InternalError when that file cannot be read.
std::string provider_host(const char* name);
