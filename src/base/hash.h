#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>

/// 0 to 15 for a hexadecimal digit of either case, else -1.
int hex_value(char digit);

/// Lower-case hexadecimal digits, two per byte.
std::string to_hex(std::string_view bytes);
/// The reverse, in either case, without a copy of the text. Nothing when it is something else.
std::optional<std::string> from_hex(std::string text);

/// SHA-256, fed piece by piece.
class Sha256 {
public:
    Sha256();
    ~Sha256();
    Sha256(const Sha256&) = delete;
    Sha256& operator=(const Sha256&) = delete;

    void add(std::string_view bytes);
    /// The digest as 64 hexadecimal digits. Nothing can be added afterwards.
    std::string finish();

private:
    void* context_;
};

std::string sha256_hex(std::string_view bytes);

/// Names the records that belong to a pair of ids, such as the journal of a user and a request: the
/// SHA-256 of the compact JSON text ["first","second"].
std::string hash_id_pair(std::string_view first, std::string_view second);

std::string base64_encode(std::string_view bytes);
/// Strict: padding must be there, blanks and stray bits must not.
std::optional<std::string> base64_decode(std::string_view text);
