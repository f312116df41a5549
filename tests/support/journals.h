#pragma once

#include <string>

#include "base/hash.h"
#include "base/ids.h"
#include "base/time.h"
#include "records/journals.h"
#include "records/work_files.h"
#include "store/files.h"
#include "support/app_data.h"
#include "support/canvas.h"

/// A state with a local user and ways to put journals there, as a generation leaves them.
class JournalState : public CanvasState {
public:
    /// Not stored yet.
    Json make_journal(const std::string& request_id, const Json& changes = Json::object()) const
    {
        Json journal{{"version", 1}, {"key", hash_id_pair(user, request_id)},
            {"instance", process_instance_id()}, {"userId", user}, {"requestId", request_id},
            {"generationId", new_uuid()}, {"modelId", "painter"}, {"modelName", "Painter"},
            {"prompt", "一座雪山"}, {"aspectRatio", "auto"}, {"resolution", "1K"}, {"quantity", 1},
            {"unitPriceYuan", 0.1}, {"submittedAt", format_now_rfc3339()}, {"state", "ready"},
            {"errors", Json::array()}, {"outcomeUnknown", false}, {"tasks", Json::array()},
            {"outputs", Json::array()}, {"inputAssets", Json::array()}, {"mediaKind", "image"}};
        journal.update(changes);
        return journal;
    }

    Json put_journal(const std::string& request_id, const Json& changes = Json::object())
    {
        Json journal = make_journal(request_id, changes);
        save_generation_journal(*this, journal);
        return journal;
    }

    Json stored_journal(const std::string& request_id) const
    {
        return load_generation_journal(*this, user, request_id).value_or(nullptr);
    }

    /// Adds a result that has been fetched, but not saved.
    void add_result(Json& journal, std::uint64_t index, std::string_view bytes)
    {
        const std::string path = "image-generation-journals/" + get_json_str(journal, "key") + ".output-"
            + std::to_string(index) + ".bin";
        save_work_file(*this, path, bytes);
        journal["outputs"].push_back({{"index", index},
            {"pendingImageUrl", "https://a.test/" + std::to_string(index)}, {"provisionalPath", path}});
    }

    Json stored(const char* list) const { return stored_app_data(*this)[list]; }

    /// Stores a history that is already there.
    void put_history(const Json& generations, const Json& assets) const
    {
        put_app_data(*this, {{"generations", generations}, {"assets", assets}});
    }
};
