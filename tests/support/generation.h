#pragma once

#include <memory>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "base/hash.h"
#include "base/ids.h"
#include "image/encode.h"
#include "support/server.h"

namespace support {

/// The program with models whose orders go to the stand-in for the AI services: "painter" answers at once,
/// "wan" gives a task. Both cost 0.5 yuan at 1K.
class Studio {
public:
    /// On a profile of its own unless one is given.
    explicit Studio(const std::filesystem::path& place = {})
        : profile(place.empty() ? folder / "profile" : place)
    {
        const auto model = [](const char* id, const char* protocol) {
            return Json{{"id", id}, {"kind", "image"}, {"series", "other"}, {"label", id}, {"enabled", true},
                {"protocol", protocol}, {"upstreamModelId", id}, {"resolutions", {"1K", "2K"}},
                {"maxReferenceImages", 6}};
        };
        const Json route = Json::array({{{"connectionId", "c"}, {"imagePricesYuan", {{"1K", 0.5}}}}});
        const Json settings{{"version", 2},
            {"connections",
                {{{"id", "c"}, {"name", "c"}, {"enabled", true}, {"apiKey", "sk-secret"},
                    {"baseUrl", services.origin()}, {"authMode", "bearer"}}}},
            {"models",
                {model("painter", "openai-v1-images-generations"), model("wan", "dashscope-native-image")}},
            {"routes", {{"painter", route}, {"wan", route}}}};
        put_file(profile / "data/app-data.json", Json({{"apiSettingsV2", settings}}).dump());
        start();
    }

    /// Ends the program at once and starts it again.
    void restart()
    {
        server.reset();
        start();
    }

    /// The form of a generation: `texts` besides model and prompt, then files.
    static std::vector<http::FormField> form(const Json& texts, std::vector<http::FormField> files = {})
    {
        Json all{{"modelId", "painter"}, {"prompt", "一座雪山"}};
        if (texts.is_object()) all.update(texts);
        std::vector<http::FormField> fields;
        for (const auto& [name, value] : all.items()) fields.push_back({name, value.get<std::string>()});
        fields.insert(fields.end(), files.begin(), files.end());
        return fields;
    }

    http::Answer generate(const Json& texts, std::vector<http::FormField> files = {}) const
    {
        return server->send(
            {.method = "POST", .url = "/api/generate", .body = form(texts, std::move(files))});
    }

    Json recover(const std::string& request_id) const
    {
        return parse_json(
            server->send("POST", "/api/generate/recover", {{"clientRequestId", request_id}}).body);
    }

    Json progress(const std::string& request_id) const
    {
        return parse_json(server->get("/api/generate/progress?clientRequestId=" + request_id).body);
    }

    Json stored() const { return parse_json(file_text(server->data_root() / "app-data.json")); }

    Json journal(const std::string& request_id) const
    {
        const Json users = stored()["users"];
        const auto path = server->data_root() / "image-generation-journals"
            / (hash_id_pair(get_json_str(users[0], "id"), request_id) + ".json");
        return std::filesystem::exists(path) ? parse_json(file_text(path)) : Json();
    }

    TemporaryFolder folder;
    std::filesystem::path profile;
    AiServices services;
    std::unique_ptr<Server> server;

private:
    void start() { server = std::make_unique<Server>(profile); }
};

/// The provider's answer with one picture inside it.
inline Json picture_answer(const std::string& bytes)
{
    return {{"json", {{"data", {{{"b64_json", base64_encode(bytes)}}}}}}};
}

/// The file of the first result that an answer about a generation tells; without one, the test has failed and
/// it is empty.
inline std::string result_of(const Server& server, const http::Answer& answer)
{
    const Json body = parse_json(answer.body);
    for (const Json& asset : get_json_array(get_json_member(body, "generation"), "assets")) {
        if (asset["kind"] == "output") return file_text(server.data_root() / asset["filePath"]);
    }
    ADD_FAILURE() << answer.status << " " << (body.contains("generation") ? body["errors"] : body);
    return "";
}

}
