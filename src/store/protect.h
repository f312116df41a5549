#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

/// Keys of outside services lie on disk in protected form only: encrypted with a key file of this
/// user (mode 0600 in the user's own configuration folder, never in the profile or the data), in
/// Base64 behind a marker.

/// Every plain key in the document, protected. Throws InternalError when the key file is unusable.
void protect_keys(Json& document);

/// Every protected key in the document, plain again. One that cannot be opened becomes empty.
void unprotect_keys(Json& document);

/// Protects and opens one text or file content.
std::string protect_text(std::string_view plain);
std::string unprotect_text(std::string_view stored);
