#include "media/bare_samples.h"

#include <algorithm>
#include <cmath>

#include "base/number.h"
#include "base/text.h"
#include "image/bytes.h"

namespace {

/// Whether players can tell what a sound is.
bool has_head(std::string_view sound)
{
    return sound.starts_with("ID3") || sound.starts_with("RIFF") || sound.starts_with("OggS")
        || sound.starts_with("fLaC") || sound.starts_with("\x1A\x45\xDF\xA3")
        || sound.substr(0, 8).ends_with("ftyp");
}

/// How far samples of 16 bits lie from the next ones, on average. In a sound that is little; in the wrong
/// order of their bytes, and in all that is coded, it is as much as in noise.
double find_roughness(std::string_view samples, ByteOrder order)
{
    double sum = 0;
    const auto read = [&](std::size_t at) { return std::int16_t(read_number(samples, at, 2, order)); };
    for (std::size_t at = 2; at + 1 < samples.size(); at += 2) sum += std::abs(read(at) - read(at - 2));
    return sum / std::max<double>(1, samples.size() / 2);
}

constexpr double roughest_sound = 10'000; // noise has 21,845, loud speech 3,000

std::uint32_t read_parameter(std::string_view type, std::string_view name, std::uint32_t usual)
{
    const std::size_t at = type.find(name);
    if (at == std::string_view::npos) return usual;
    const std::string_view value = type.substr(at + name.size());
    return parse_u32_text(value.substr(0, value.find_first_not_of("0123456789"))).value_or(usual);
}

}

std::string make_playable(std::string sound, std::string_view type)
{
    const bool is_frame = sound.starts_with('\xFF') && !sound.starts_with("\xFF\xFF"); // or a loud sample
    if (has_head(sound) || (is_frame && !contains_any(type, {"pcm", "l16"}))) return sound;
    const double little = find_roughness(sound, ByteOrder::little),
                 big = find_roughness(sound, ByteOrder::big);
    if (std::min(little, big) > roughest_sound) return sound;

    const std::uint32_t rate = read_parameter(type, "rate=", 24'000);
    const std::uint32_t frame = 2 * std::clamp(read_parameter(type, "channels=", 1), 1u, 8u);
    sound.resize(sound.size() / frame * frame);
    if (big < little) {
        for (std::size_t at = 0; at < sound.size(); at += 2) std::swap(sound[at], sound[at + 1]);
    }
    const std::uint32_t size = sound.size();
    std::string head;
    const auto put = [&](std::uint32_t number, int bytes) {
        for (; bytes > 0; --bytes, number >>= 8) head += char(number & 0xFF);
    };
    head += "RIFF", put(36 + size, 4), head += "WAVEfmt ", put(16, 4), put(1, 2), put(frame / 2, 2);
    put(rate, 4), put(rate * frame, 4), put(frame, 2), put(16, 2), head += "data", put(size, 4);
    return head + sound;
}
