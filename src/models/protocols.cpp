/*
 * Answers questions about protocols from one built-in list, parsed on first use and kept from then
 * on.
 */
#include "models/protocols.h"

#include "base/resources.h"

const Json& build_protocol_options()
{
    static const Json options = parse_json(resource_text("models/protocols.json"));
    return options;
}

bool is_protocol_of_kind(std::string_view kind, std::string_view protocol)
{
    return find_by_id(get_json_array(build_protocol_options(), kind), protocol);
}

std::string_view choose_video_protocol(std::string_view stored)
{
    // The result may be a view of `stored`, so the caller's text must outlive it.
    return is_protocol_of_kind("video", stored) ? stored : "openai-chat-completions-video-stream";
}
