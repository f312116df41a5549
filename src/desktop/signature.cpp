#include "desktop/signature.h"

#include <sodium.h>

#include "base/error.h"
#include "base/hash.h"
#include "base/text.h"

namespace {

constexpr std::size_t id_size = 8;
constexpr std::string_view comment_start = "trusted comment: ";

[[noreturn]] void refuse()
{
    throw InternalError("更新包签名无效，已停止更新");
}

std::string decode(std::string_view base64)
{
    const auto bytes = base64_decode(trim(base64));
    if (!bytes) refuse();
    return *bytes;
}

const unsigned char* raw(std::string_view bytes)
{
    return reinterpret_cast<const unsigned char*>(bytes.data());
}

/// Two letters for the kind, the id of the key, and what follows them.
struct Record {
    std::string kind, id, value;

    Record(std::string_view base64, std::size_t value_size)
    {
        const std::string bytes = decode(base64);
        if (bytes.size() != 2 + id_size + value_size) refuse();
        kind = bytes.substr(0, 2);
        id = bytes.substr(2, id_size);
        value = bytes.substr(2 + id_size);
    }
};

void check(std::string_view signature, std::string_view message, const Record& key)
{
    if (signature.size() != crypto_sign_BYTES
        || crypto_sign_verify_detached(raw(signature), raw(message), message.size(), raw(key.value)) != 0) {
        refuse();
    }
}

}

void verify_package(std::string_view package, std::string_view signature_file, std::string_view key_file,
    const std::string& version)
{
    if (sodium_init() < 0) refuse();
    const std::string key_text = decode(key_file), signature_text = decode(signature_file);
    const auto key_lines = split(key_text, '\n'), lines = split(signature_text, '\n');
    if (key_lines.size() < 2 || lines.size() < 4) refuse();

    const Record key(key_lines[1], crypto_sign_PUBLICKEYBYTES), signature(lines[1], crypto_sign_BYTES);
    // "ED" signs the digest of the package; the older kind would need all of it in memory twice.
    if (signature.kind != "ED" || signature.id != key.id) refuse();
    std::string digest(crypto_generichash_BYTES_MAX, '\0');
    crypto_generichash(reinterpret_cast<unsigned char*>(digest.data()), digest.size(), raw(package),
        package.size(), nullptr, 0);
    check(signature.value, digest, key);

    if (!lines[2].starts_with(comment_start)) refuse();
    const std::string_view comment = trim_end(lines[2].substr(comment_start.size()), '\r');
    check(decode(lines[3]), signature.value + std::string(comment), key);
    for (const std::string_view word : split_words(comment)) {
        if (word == "version:" + version) return;
    }
    refuse(); // an older package under the name of a newer one
}
