#include "store/protect.h"

#include <cerrno>
#include <filesystem>
#include <optional>
#include <vector>

#include <sodium.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/error.h"
#include "base/hash.h"
#include "base/ids.h"
#include "store/files.h"
#include "store/user_folders.h"

namespace {

namespace fs = std::filesystem;

constexpr std::string_view marker = "protected:1:";

const unsigned char* bytes_of(std::string_view text)
{
    return reinterpret_cast<const unsigned char*>(text.data());
}

/// Two programs may come here at once: each makes a key, and the name goes to the first.
void make_key_file(const fs::path& path)
{
    create_folders(path.parent_path());
    const fs::path candidate = path.native() + "." + new_uuid();
    write_file(candidate, random_bytes(crypto_secretbox_KEYBYTES), 0600);
    const int linked = ::link(candidate.c_str(), path.c_str());
    const int failure = errno;
    ::unlink(candidate.c_str());
    if (linked != 0 && failure != EEXIST) {
        throw InternalError(std::error_code(failure, std::generic_category()));
    }
}

/// An unreadable key file is never replaced: everything protected with it would be lost.
std::string read_user_key(bool make_missing)
{
    const fs::path path = user_config_folder() / "Marvellum" / "protection.key";
    if (make_missing && !identify_file(path)) make_key_file(path);
    std::string key = read_file(path);
    if (key.size() != crypto_secretbox_KEYBYTES) throw InternalError("密钥保护文件无效: " + path.string());
    return key;
}

/// A value of the document and the way to it from the root.
struct Place {
    const Place* above;
    const Json& value;
    std::string_view member; // empty for an element of a list
};

/// The record of a key, its address, and the way to the key with ids in place of positions. Nothing
/// when a list on the way has elements without ids: such a record is not known again.
std::optional<std::string> name_key(const Place& key)
{
    std::string way;
    for (const Place* place = &key; place->above; place = place->above) {
        const std::string& id = get_json_str(place->value, "id");
        if (place->member.empty() && id.empty()) return std::nullopt;
        way.append("\n").append(place->member.empty() ? id : place->member);
    }
    const Json& record = key.above->value;
    return get_json_str(record, "id") + "\n" + get_json_str(record, "baseUrl")
        + get_json_str(record, "defaultBaseUrl") + way;
}

template <class Visit>
void visit_keys(Json& value, const Place& place, bool is_key, const Visit& visit)
{
    if (value.is_object()) {
        for (auto& [name, member] : value.get_ref<Json::object_t&>()) {
            const bool named = name == "apiKey" || name == "defaultApiKey" || name == "upstreamApiKeys";
            visit_keys(member, {&place, member, name}, is_key || named, visit);
        }
    } else if (value.is_array()) {
        for (Json& element : value) visit_keys(element, {&place, element, {}}, is_key, visit);
    } else if (is_key && value.is_string()) {
        visit(value.get_ref<std::string&>(), place);
    }
}

/// Calls visit(text, place) for every text that is a key of an outside service.
template <class Visit>
void visit_keys(Json& document, const Visit& visit)
{
    visit_keys(document, {nullptr, document, {}}, false, visit);
}

std::optional<std::string> open_key(std::string_view stored)
{
    const auto bytes = base64_decode(stored.substr(marker.size()));
    if (!bytes) return std::nullopt;
    try {
        return unprotect_bytes(*bytes);
    } catch (const InternalError&) {
        return std::nullopt;
    }
}

}

std::string protect_bytes(std::string_view plain)
{
    const std::string key = read_user_key(true);
    std::string stored = random_bytes(crypto_secretbox_NONCEBYTES);
    stored.resize(stored.size() + crypto_secretbox_MACBYTES + plain.size());
    auto* const nonce = reinterpret_cast<unsigned char*>(stored.data());
    crypto_secretbox_easy(
        nonce + crypto_secretbox_NONCEBYTES, bytes_of(plain), plain.size(), nonce, bytes_of(key));
    return stored;
}

std::string unprotect_bytes(std::string_view stored)
{
    const InternalError damaged("受保护的数据无法打开");
    const std::string key = read_user_key(false);
    if (stored.size() < crypto_secretbox_NONCEBYTES + crypto_secretbox_MACBYTES) throw damaged;
    const std::string_view box = stored.substr(crypto_secretbox_NONCEBYTES);
    std::string plain(box.size() - crypto_secretbox_MACBYTES, '\0');
    const int result = crypto_secretbox_open_easy(reinterpret_cast<unsigned char*>(plain.data()),
        bytes_of(box), box.size(), bytes_of(stored), bytes_of(key));
    if (result != 0) throw damaged;
    return plain;
}

LockedKeys unprotect_keys(Json& document)
{
    LockedKeys locked;
    visit_keys(document, [&](std::string& text, const Place& place) {
        if (!text.starts_with(marker)) return;
        auto plain = open_key(text);
        if (!plain) {
            if (auto name = name_key(place)) locked.emplace(std::move(*name), std::move(text));
        }
        text = std::move(plain).value_or("");
    });
    return locked;
}

void restore_locked_keys(Json& document, const LockedKeys& locked)
{
    visit_keys(document, [&](std::string& text, const Place& place) {
        const auto name = text.empty() ? name_key(place) : std::nullopt;
        if (const auto known = name ? locked.find(*name) : locked.end(); known != locked.end())
            text = known->second;
    });
}

bool has_plain_keys(Json& document)
{
    bool found = false;
    visit_keys(document, [&](const std::string& text, const Place&) {
        found = found || (!text.empty() && !text.starts_with(marker));
    });
    return found;
}

std::string serialize_protected(Json& document, LockedKeys& locked)
{
    std::vector<std::pair<std::string*, std::string>> plain_keys;
    LockedKeys still_locked;
    visit_keys(document, [&](std::string& text, const Place& place) {
        std::string stored;
        if (!text.empty()) {
            stored.append(marker).append(base64_encode(protect_bytes(text)));
        } else if (!locked.empty()) {
            const auto name = name_key(place);
            const auto known = name ? locked.find(*name) : locked.end();
            if (known == locked.end()) return;
            stored = known->second;
            still_locked.insert(*known);
        } else {
            return;
        }
        plain_keys.emplace_back(&text, std::exchange(text, std::move(stored)));
    });
    std::string result = json_value_to_string(document);
    for (auto& [text, plain] : plain_keys) *text = std::move(plain);
    locked = std::move(still_locked);
    return result;
}

void forget_locked_keys(LockedKeys& locked, std::string_view record_id)
{
    const std::string record = std::string(record_id) + "\n";
    std::erase_if(locked, [&](const auto& entry) { return entry.first.starts_with(record); });
}
