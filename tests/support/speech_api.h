#pragma once

#include "nodes/routes.h"
#include "support/canvas_api.h"
#include "support/server.h"

/// The routes of media and speech on a state whose speech models lead to the stand-in.
struct SpeechApi : CanvasApi {
    SpeechApi()
    {
        router.add(nodes_routes());
        // Speech goes to secure addresses only.
        const std::string certificate = services.secure_environment().front();
        setenv("SSL_CERT_FILE", certificate.substr(certificate.find('=') + 1).c_str(), 1);
        const Json model{{"kind", "audio"}, {"enabled", true}};
        const auto with = [&](const Json& changes) { return merge_json_values(model, changes); };
        const Json binding = Json::array({{{"connectionId", "c"}}});
        put_data({{"apiSettingsV2",
            {{"version", 2},
                {"connections",
                    {{{"id", "c"}, {"enabled", true}, {"apiKey", "sk-secret"}, {"authMode", "bearer"},
                        {"baseUrl", services.secure_origin() + "/v1"}}}},
                {"models",
                    {with({{"id", "speaker"}, {"upstreamModelId", "speech-1"}}), with({{"id", "other"}}),
                        with({{"id", "writer"}, {"upstreamModelId", "whisper"},
                            {"extra", {{"serviceKind", "transcription"}}}})}},
                {"routes", {{"speaker", binding}, {"other", binding}, {"writer", binding}}}}}});
    }
    ~SpeechApi() { unsetenv("SSL_CERT_FILE"); }

    Answer act(const Json& canvas, const Json& body)
    {
        return send("POST", path_of(canvas) + "/media", body);
    }

    /// The card may order anew.
    static Answer never_sent(const char* error)
    {
        return {400, {{"code", "UPSTREAM_REJECTED"}, {"error", error}}};
    }

    Json record(const Json& canvas, const Json& body) const
    {
        return read_json_guarded(state.data_root / "ai-canvases" / get_json_str(canvas, "id")
            / "dataflow-jobs" / (get_json_str(body, "requestId") + ".json"));
    }

    support::AiServices services;
};
