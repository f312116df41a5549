#pragma once

#include <string>

#include <gtest/gtest.h>

#include "http/router.h"
#include "settings/routes.h"
#include "store/app_data.h"
#include "support/json_request.h"
#include "support/state.h"

/// The settings routes on a state of their own.
struct SettingsApi : testing::Test {
    SettingsApi() { router.add(settings_routes()); }

    http::Response request(const std::string& method, const std::string& path, const Json& body)
    {
        const http::Headers headers
            = body.is_null() ? http::Headers() : http::Headers{{"content-type", "application/json"}};
        http::Request request
            = support::make_request(method, "/api/" + path, headers, json_value_to_string(body));
        return router.handle(state, request);
    }

    /// The body of an answer with status 200.
    Json send(const std::string& method, const std::string& path, const Json& body = nullptr)
    {
        const http::Response response = request(method, path, body);
        const Json answer = support::json_of(response);
        EXPECT_EQ(response.status, 200) << method << " " << path << " " << body << "\n" << answer;
        return answer;
    }

    /// Status and text of a refusal, such as "404 模型不存在". It must leave the file as it was.
    std::string refusal(const std::string& method, const std::string& path, const Json& body = nullptr)
    {
        const std::string before = file_text(state.data_root / "app-data.json");
        const http::Response response = request(method, path, body);
        EXPECT_EQ(file_text(state.data_root / "app-data.json"), before)
            << method << " " << path << " " << body;
        return std::to_string(response.status) + " " + get_json_str(support::json_of(response), "error");
    }

    Json document()
    {
        const DataLock lock(state);
        return *load_app_data(lock);
    }
    Json settings() { return get_json_member(document(), "apiSettingsV2"); }

    /// Stores settings that need no repair afterwards.
    void put_settings(const std::string& text)
    {
        Json settings = parse_json(text);
        settings["version"] = 2;
        {
            const DataLock lock(state);
            Json data = *load_app_data(lock);
            data["apiSettingsV2"] = settings;
            save_app_data(lock, data);
        }
        send("GET", "admin/v2/settings");
    }

    TestState state;
    http::Router router;
};

/// The record with this id.
inline Json find(const Json& records, const std::string& id)
{
    for (const Json& record : records) {
        if (get_json_str(record, "id") == id) return record;
    }
    return nullptr;
}
