#pragma once

#include <map>
#include <string>
#include <string_view>

#include "base/json.h"

/// Secrets lie on disk in protected form only: encrypted with a key file of this user (mode 0600 in the
/// user's configuration folder, never in the profile or the data), so a copy of the data is of no use to
/// anybody else.

/// Throws InternalError when the key file is unusable.
std::string protect_bytes(std::string_view plain);

/// Throws InternalError when the bytes are damaged or another user protected them.
std::string unprotect_bytes(std::string_view stored);

/// Protected keys that could not be opened, by the record they belong to. The document shows them as
/// empty, so they must not get lost when it is saved.
using LockedKeys = std::map<std::string, std::string>;

/// Makes every protected key of outside services in the document plain again.
LockedKeys unprotect_keys(Json& document);

/// Puts the locked ones back into their places, as they are stored.
void restore_locked_keys(Json& document, const LockedKeys& locked);

/// True when the document, as read from a file, holds a key in plain text. Older versions wrote them so.
bool has_plain_keys(Json& document);

/// The document's text with every such key protected; the document itself keeps its plain keys. A locked
/// key goes back to its record (same `id`, same `baseUrl`) if that still has none; one without such a
/// record is dropped from `locked`. Throws InternalError when the key file is unusable.
std::string serialize_protected(Json& document, LockedKeys& locked);

/// The user has cleared the keys of this record.
void forget_locked_keys(LockedKeys& locked, std::string_view record_id);
