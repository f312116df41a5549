#include "media/audio_edit.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

#include <fcntl.h>
#include <unistd.h>

#include "base/describe_failure.h"
#include "base/descriptor.h"
#include "base/hash.h"
#include "base/text.h"
#include "media/audio_edit_spec.h"
#include "media/ffmpeg.h"
#include "media/tools.h"
#include "records/canvases.h"
#include "records/port_values.h"
#include "store/data_folder.h"
#include "store/digests.h"
#include "store/files.h"

namespace {

namespace fs = std::filesystem;

constexpr std::size_t wav_header_bytes = 44;
constexpr std::size_t max_states = 3; // of one sound; each can have 512 MB
constexpr std::size_t missing_frames_allowed = 4; // and one where each segment begins
constexpr double edited_bytes_per_second = edited_frames_per_second * edited_frame_bytes;
constexpr double part_bit_rate = 192'000;
constexpr double longest_missing_part = 0.001; // players don't agree on where a sound ends
constexpr std::chrono::hours longest_cut(1);
constexpr std::size_t least_part = 2500; // with 0.2 seconds of speech

const Json& require_edit(const Json& canvas, const AudioEditRequest& request)
{
    PortValues values(get_json_member(get_json_member(canvas, "state"), "dataflow"));
    const PortValue sound = values.find_value(request.node_id, "output");
    if (!sound.audio_edit || std::ranges::find(sound.assets, request.asset_id) == sound.assets.end()
        || (request.revision && audio_edit_revision(*sound.audio_edit) != *request.revision)) {
        throw InternalError("音频编辑版本已变化，请重试");
    }
    return *sound.audio_edit;
}

EditAssetFile find_sound(AppState& state, const Json& canvas, std::string_view asset_id)
{
    EditAssetFile sound = find_edit_asset(state, canvas, asset_id);
    if (!require_str_field(sound.record, "mimeType").starts_with("audio/")) {
        throw InternalError("原音频无法读取");
    }
    return sound;
}

/// What makes a file of an edit, but for its codec and name.
std::vector<std::string> edit_arguments(const fs::path& input, const std::string& graph)
{
    std::vector<std::string> arguments = ffmpeg_base_args();
    arguments.insert(arguments.end(),
        {"-i", input, "-filter_complex", graph, "-map", "[out]", "-vn", "-ar",
            std::to_string(edited_frames_per_second), "-ac", "2"});
    return arguments;
}

/// True when there is more than a header.
bool is_rendered(const fs::path& wav)
{
    std::error_code ignored;
    if (!fs::exists(wav, ignored)) return false;
    return describe_failure("无法读取音频缓存", [&] {
        const Descriptor file(::open(wav.c_str(), O_RDONLY | O_CLOEXEC));
        char beginning[wav_header_bytes + 1];
        const ssize_t size = ::read(file, beginning, sizeof beginning);
        if (size < 0) throw_last_error();
        return size == sizeof beginning;
    });
}

/// Its size. It is going to be served for good, so it must have reached the disk before it gets its name.
std::uint64_t finish_output(const fs::path& output)
{
    const Descriptor file(::open(output.c_str(), O_RDONLY | O_CLOEXEC));
    const off_t size = ::lseek(file, 0, SEEK_END);
    if (size < 0 || ::fsync(file) != 0) throw_last_error();
    return std::uint64_t(size);
}

/// Removes all but the newest states of a sound; `cache` has a list of them, newest first.
void forget_older_states(const fs::path& cache, const std::string& asset_id, const std::string& newest)
{
    const fs::path list_path = cache / (asset_id + ".json");
    std::error_code ignored;
    Json kept = Json::array({newest});
    if (fs::exists(list_path, ignored)) {
        for (const Json& key : read_json_guarded(list_path)) {
            if (key == newest) continue;
            if (kept.size() < max_states)
                kept.push_back(key);
            else
                fs::remove(cache / (key.get<std::string>() + ".wav"), ignored);
        }
    }
    write_json_file(list_path, kept);
}

/// Gives the finished file its place, if the canvas is still there.
void keep(AppState& state, const Json& canvas, const std::string& asset_id, const fs::path& output,
    const RenderedAudio& audio)
{
    const DataLock lock(state);
    load_edit_canvas(lock, require_str_field(canvas, "id"));
    const fs::path cache = audio.wav.parent_path();
    describe_failure("无法写入音频缓存", [&] { create_folders(cache); });
    std::error_code failure;
    fs::rename(output, audio.wav, failure);
    if (failure) throw InternalError("无法保存音频缓存", InternalError(failure));
    try {
        forget_older_states(cache, asset_id, audio.key);
    } catch (const std::exception&) {
        // They go with the canvas.
    }
}

}

RenderedAudio render_audio_edit(AppState& state, const Json& canvas, const AudioEditRequest& request,
    const std::function<bool()>& cancelled)
{
    const Json& edit = require_edit(canvas, request);
    const double seconds = validate_audio_edit(edit, request.asset_id);
    if (seconds * edited_bytes_per_second > max_media_bytes) {
        throw InternalError("输出音频超过 512 MB，请缩短保留区间");
    }
    const EditAssetFile source = find_sound(state, canvas, request.asset_id);
    const std::string digest = state.shared<DigestTable>().digest(source.path);
    RenderedAudio audio;
    const std::string graph = build_audio_edit_graph(edit);
    audio.key = sha256_hex(graph + from_hex(digest).value());
    audio.wav = data_path(
        state, data_names::of_canvas(require_str_field(canvas, "id"), "audio-cache/" + audio.key + ".wav"));
    if (is_rendered(audio.wav)) return audio;

    const fs::path tool = ensure_media_tools(state);
    const MediaWorkDir work = create_media_work_dir(state);
    const fs::path input = work.copy_source(source, "无法准备音频");
    const fs::path output = work / "edited.wav";
    std::vector<std::string> arguments = edit_arguments(input, graph);
    arguments.insert(
        arguments.end(), {"-c:a", "pcm_s16le", "-fs", std::to_string(max_media_bytes), "-y", output});
    run_ffmpeg(tool, arguments, cancelled);
    const auto size = describe_failure("无法读取音频输出", [&] { return finish_output(output); });
    const std::size_t missing = missing_frames_allowed + edit["segments"].size();
    const double expected
        = std::floor(seconds * edited_frames_per_second) * edited_frame_bytes + wav_header_bytes;
    if (double(size + missing * edited_frame_bytes) < expected) {
        throw InternalError("原音频不足以生成所选片段，请重新打开编辑器");
    }
    keep(state, canvas, request.asset_id, output, audio);
    return audio;
}

std::optional<SoundPart> cut_sound(AppState& state, const Json& canvas, std::string_view asset_id,
    const Json& edit, std::uint64_t max_bytes, const std::function<bool()>& cancelled)
{
    const double seconds = validate_audio_edit(edit, asset_id);
    if (seconds + longest_missing_part > edit["sourceDuration"].get<double>()) return std::nullopt;
    const EditAssetFile source = find_sound(state, canvas, asset_id);
    const double bytes_per_second = 0.9 * double(max_bytes) / seconds; // the file adds some of its own
    const bool is_wav = source.path.extension() == ".wav" && edited_bytes_per_second < bytes_per_second;
    const double bit_rate = std::min(part_bit_rate, 8 * bytes_per_second);

    const fs::path tool = ensure_media_tools(state);
    const MediaWorkDir work = create_media_work_dir(state);
    const fs::path output = work / (is_wav ? "part.wav" : "part.m4a");
    std::vector<std::string> arguments
        = edit_arguments(work.copy_source(source, "无法准备音频"), build_audio_edit_graph(edit));
    // Titles of chapters tell of what was cut off.
    arguments.insert(arguments.end(),
        {"-map_metadata", "-1", "-map_chapters", "-1", "-c:a", is_wav ? "pcm_s16le" : "aac", "-b:a",
            std::to_string(int(bit_rate)), "-y", output});
    run_ffmpeg(tool, arguments, cancelled, longest_cut);
    return SoundPart{describe_failure("无法读取音频输出", [&] { return read_file(output); }),
        is_wav ? "audio/wav" : "audio/mp4"};
}

std::chrono::seconds sound_length(
    const AppState& state, const fs::path& sound, const std::function<bool()>& cancelled)
{
    const auto tool = find_media_tools(state);
    if (!tool) return {};
    const std::string description = describe_media(*tool, sound, cancelled);
    const std::size_t at = description.find("Duration: ");
    int hours = 0, minutes = 0, seconds = 0;
    if (at != description.npos)
        std::sscanf(description.c_str() + at, "Duration: %d:%d:%d", &hours, &minutes, &seconds);
    return std::chrono::hours(hours) + std::chrono::minutes(minutes) + std::chrono::seconds(seconds);
}

std::vector<std::string> compress_audio(
    AppState& state, const fs::path& sound, int seconds, const std::function<bool()>& cancelled)
{
    const fs::path tool = ensure_media_tools(state);
    const MediaWorkDir work = create_media_work_dir(state);
    const std::string pattern = replace_all((work / "").string(), "%", "%%") + "%d.m4a";
    std::vector<std::string> arguments = ffmpeg_base_args();
    arguments.insert(arguments.end(),
        {"-i", sound, "-vn", "-map_metadata", "-1", "-c:a", "aac", "-ac", "1", "-ar", "16000", "-b:a", "64k",
            "-f", "segment", "-segment_time", std::to_string(seconds), "-reset_timestamps", "1", pattern});
    run_ffmpeg(tool, arguments, cancelled, longest_cut);
    return describe_failure("无法读取音频输出", [&] {
        std::vector<std::string> parts{read_file(work / "0.m4a")};
        for (fs::path next; fs::exists(next = work / (std::to_string(parts.size()) + ".m4a"));)
            parts.push_back(read_file(next));
        // Encoders fill up the last tenth of a second. Services refuse to listen to no more than that.
        if (parts.size() > 1 && parts.back().size() < least_part) parts.pop_back();
        return parts;
    });
}
