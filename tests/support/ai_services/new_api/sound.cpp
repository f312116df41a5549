/*
 * Turns a speech order from OpenAI's form into MiniMax's, asks the maker and gives back the
 * decoded sound or an error.
 */
#include "../file_store.h"
#include "base/hash.h"
#include "ways.h"

http::Response order_minimax_speech(AppState& state, const RelayOrder& order)
{
    const Json& fields = order.fields;
    Json body{{"model", order.model}, {"text", get_json_member(fields, "input")},
        {"voice_setting", {{"voice_id", get_json_member(fields, "voice")}}},
        {"output_format", fields.value("response_format", "hex")}};
    if (fields.contains("speed")) body["voice_setting"]["speed"] = fields["speed"];
    // Merged last, so metadata wins over the members set above; nested objects are joined, and a
    // null removes a member.
    body.merge_patch(get_json_object(fields, "metadata"));
    const Json reply = read_answer(ask_maker(state, order, "/v1/t2a_v2", body));
    const Json& verdict = reply["base_resp"];
    // The maker's verdict is in the body, and is read before the sound is decoded.
    if (verdict["status_code"] != 0) {
        const std::string message = "minimax TTS error: " + verdict["status_code"].dump() + " - "
            + get_json_str(verdict, "status_msg");
        return http::json(400, {{"error", {{"message", message}, {"code", "bad_response"}}}});
    }
    const std::string sound = from_hex(reply["data"]["audio"]).value();
    // For models from "speech-2.8" on this prefix, the client must follow a redirect to the stored
    // file.
    if (!order.model.starts_with("speech-2.8")) return http::bytes(200, "audio/mpeg", sound);
    http::Response elsewhere = http::text(302, "");
    elsewhere.headers.set("location", store_result(state, "mp3", sound));
    return elsewhere;
}
