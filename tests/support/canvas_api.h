#pragma once

#include <ostream>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "canvas/routes.h"
#include "http/router.h"
#include "store/files.h"
#include "support/app_data.h"
#include "support/canvas.h"
#include "support/request.h"

struct Answer {
    int status;
    Json body;

    bool operator==(const Answer&) const = default;
};

inline void PrintTo(const Answer& answer, std::ostream* out)
{
    *out << answer.status << " " << answer.body;
}

inline Answer refusal(int status, const char* message)
{
    return {status, {{"error", message}}};
}

/// One part of a form that is sent. Files have a file name.
struct FormPart {
    std::string name;
    std::string content;
    std::optional<std::string> file_name;
    std::string type;
};

/// The canvas routes on a state of their own.
struct CanvasApi : testing::Test {
    CanvasApi() { router.add(canvas_routes()); }

    http::Response request(
        const std::string& method, const std::string& path, http::Headers headers = {}, std::string body = {})
    {
        http::Request request
            = support::make_request(method, "/api/" + path, std::move(headers), std::move(body));
        return router.handle(state, request);
    }

    static Answer read(const http::Response& response)
    {
        return {response.status, parse_json(std::get<std::string>(response.body))};
    }

    Answer send(const std::string& method, const std::string& path, const Json& body = nullptr)
    {
        const http::Headers headers
            = body.is_null() ? http::Headers() : http::Headers{{"content-type", "application/json"}};
        return read(request(method, "ai-canvases" + path, headers, json_value_to_string(body)));
    }

    Answer send_form(const std::string& path, const std::vector<FormPart>& parts)
    {
        std::string body;
        for (const FormPart& part : parts) {
            body += "--x\r\nContent-Disposition: form-data; name=\"" + part.name + "\"";
            if (part.file_name) body += "; filename=\"" + *part.file_name + "\"";
            if (!part.type.empty()) body += "\r\nContent-Type: " + part.type;
            body += "\r\n\r\n" + part.content + "\r\n";
        }
        return read(request("POST", "ai-canvases" + path,
            {{"content-type", "multipart/form-data; boundary=x"}}, body + "--x--\r\n"));
    }

    std::string path_of(const Json& canvas) { return "/" + get_json_str(canvas, "id"); }
    Json stored(const Json& canvas) { return read_json_guarded(state.canvas_file(canvas)); }

    /// Replaces members of the application data.
    void put_data(const Json& members) { put_app_data(state, members); }

    CanvasState state;
    http::Router router;
};
