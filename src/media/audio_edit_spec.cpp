#include "media/audio_edit_spec.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdint>

#include <unicode/unistr.h>

#include "base/error.h"
#include "base/number.h"

namespace {

constexpr std::size_t max_segments = 64;
constexpr double longest_source = 86'400;
constexpr double shortest_output = 0.01;
constexpr double shortest_segment = 1e-8;
constexpr double end_tolerance = 1e-6; // the page rounds the duration
// Some browsers count the silence that an MP3 encoder adds, so that edits end behind the sound.
constexpr double longest_missing_end = 0.1;
/// How long a part fades where it doesn't go on with the next one: a sudden step would be heard as a click.
/// The page plays them so, too.
constexpr double joint_fade = 0.005;
constexpr double joint_tolerance = 1e-6;
/// Without it a recording in mono would come out 3 dB quieter than it is played.
constexpr const char* to_stereo = "pan=stereo|FL<FL+0.7*FC+0.7*BL+0.7*SL|FR<FR+0.7*FC+0.7*BR+0.7*SR";

InternalError bad_segment()
{
    return InternalError("音频片段参数无效");
}

std::optional<double> find_number(const Json& value, const char* key)
{
    const Json& number = get_json_member(value, key);
    return number.is_number() ? std::optional(number.get<double>()) : std::nullopt;
}

struct Segment {
    explicit Segment(const Json& segment)
        : in_point(length(segment, "inPoint"))
        , out_point(length(segment, "outPoint"))
        , gain(length(segment, "gain"))
        , fade_in(length(segment, "fadeIn"))
        , fade_out(length(segment, "fadeOut"))
        , fade_in_start(find_number(segment, "fadeInStart").value_or(in_point))
        , fade_out_end(find_number(segment, "fadeOutEnd").value_or(out_point))
    {
    }

    static double length(const Json& segment, const char* key)
    {
        const auto number = find_number(segment, key);
        if (!number || !std::isfinite(*number) || *number < 0) throw bad_segment();
        return *number;
    }

    bool fits(double source_duration) const
    {
        return out_point - in_point > shortest_segment && gain <= 2 && fade_in_start <= in_point
            && fade_in <= source_duration - fade_in_start && out_point <= fade_out_end
            && fade_out <= fade_out_end && fade_out_end <= source_duration + end_tolerance
            && out_point <= source_duration + end_tolerance;
    }

    double in_point, out_point, gain, fade_in, fade_out, fade_in_start, fade_out_end;
};

/// As JSON.stringify writes numbers, on which the page bases its revision.
std::string audio_edit_number_text(const Json& value)
{
    const double number = value.is_number() ? value.get<double>() : NAN;
    if (!std::isfinite(number)) throw bad_segment();
    if (number == 0) return "0";
    if (std::abs(number) >= 1e-6) return decimal_text(number);
    char buffer[32];
    std::string text(
        buffer, std::to_chars(buffer, std::end(buffer), number, std::chars_format::scientific).ptr);
    const std::size_t exponent = text.find("e-") + 2;
    if (text[exponent] == '0') text.erase(exponent, 1);
    return text;
}

/// The edit with its keys in the page's order.
std::string canonical_text(const Json& edit)
{
    const Json& segments = get_json_member(edit, "segments");
    std::string text = R"({"version":1,"sourceDuration":)"
        + audio_edit_number_text(get_json_member(edit, "sourceDuration")) + R"(,"segments":[)";
    if (!segments.is_array()) throw InternalError("音频片段无效");
    for (const Json& segment : segments) {
        if (&segment != &segments.front()) text += ',';
        text += R"({"sourceAssetId":)" + json_value_to_string(get_json_member(segment, "sourceAssetId"));
        for (const char* key :
            {"inPoint", "outPoint", "gain", "fadeIn", "fadeOut", "fadeInStart", "fadeOutEnd"}) {
            if (!segment.is_object() || !segment.contains(key)) continue;
            text += std::string(",\"") + key + "\":" + audio_edit_number_text(segment[key]);
        }
        text += '}';
    }
    return text + "]}";
}

}

std::string audio_edit_revision(const Json& edit)
{
    const auto text = icu::UnicodeString::fromUTF8(canonical_text(edit));
    std::uint32_t hash = 0x811C9DC5; // FNV-1a
    for (std::int32_t i = 0; i < text.length(); ++i) hash = (hash ^ text[i]) * 16'777'619;
    char digits[8];
    return {digits, std::to_chars(digits, std::end(digits), hash, 16).ptr};
}

double validate_audio_edit(const Json& edit, std::string_view asset_id)
{
    const Json& segments = get_json_array(edit, "segments");
    if (segments.empty() || segments.size() > max_segments) throw InternalError("音频片段无效");
    const double source_duration = find_number(edit, "sourceDuration").value_or(0);
    if (!(source_duration >= shortest_output && source_duration <= longest_source)) {
        throw InternalError("音频时长无效");
    }
    if (as_unsigned(get_json_member(edit, "version")) != 1) throw InternalError("音频版本无效");

    double total = 0;
    for (const Json& value : segments) {
        if (get_json_member(value, "sourceAssetId") != asset_id) throw InternalError("音频来源无效");
        const Segment segment(value);
        if (!segment.fits(source_duration)) throw bad_segment();
        total += segment.out_point - segment.in_point;
    }
    if (total < shortest_output) throw InternalError("保留区间过短，至少需要 0.01 秒");
    return total;
}

std::string build_audio_edit_graph(const Json& edit)
{
    const Json& segments = edit.at("segments");
    const std::string count = std::to_string(segments.size());
    const auto is_joint = [&](std::size_t i) { // before that segment
        return i > 0 && i < segments.size()
            && std::abs(Segment(segments[i]).in_point - Segment(segments[i - 1]).out_point) > joint_tolerance;
    };
    std::string inputs, chains, outputs;
    for (std::size_t i = 0; i < segments.size(); ++i) {
        const Segment segment(segments[i]);
        const std::string number = std::to_string(i);
        chains += ";[s" + number + "]";
        const auto fade = [&](const char* kind, double start, double length) {
            if (length <= 0) return;
            chains += std::string("afade=t=") + kind + ":st=" + decimal_text(start)
                + ":d=" + decimal_text(length) + ",";
        };
        fade("in", segment.fade_in_start, segment.fade_in);
        fade("out", segment.fade_out_end - segment.fade_out, segment.fade_out);
        if (is_joint(i)) fade("in", segment.in_point, joint_fade);
        if (is_joint(i + 1)) fade("out", std::max(0.0, segment.out_point - joint_fade), joint_fade);
        chains += "atrim=start=" + decimal_text(segment.in_point) + ":end=" + decimal_text(segment.out_point)
            + ",asetpts=PTS-STARTPTS,volume=" + json_value_to_string(segments[i]["gain"]) + "[c" + number
            + "]";
        inputs += "[s" + number + "]";
        outputs += "[c" + number + "]";
    }
    // Time is counted in samples, since the time stamps of joined files jump.
    return "[0:a]asetpts=N/SR/TB," + std::string(to_stereo) + ",aresample="
        + std::to_string(edited_frames_per_second) + ",apad=pad_dur=" + decimal_text(longest_missing_end)
        + ",asplit=" + count + inputs + chains + ";" + outputs + "concat=n=" + count + ":v=0:a=1[out]";
}
