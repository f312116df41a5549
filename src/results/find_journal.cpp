#include "results/find_journal.h"

#include <algorithm>

#include "base/error.h"
#include "records/journals.h"
#include "results/legacy_tasks.h"
#include "store/data_folder.h"

namespace {

/// Other files may lie beside the journals.
bool has_journal_name(const std::filesystem::path& path)
{
    const std::string key = path.stem();
    return key.size() == 64
        && std::ranges::all_of(key, [](unsigned char c) { return std::isxdigit(c) != 0; });
}

}

std::optional<Json> find_journal_of_work(AppState& state, const Json& work)
{
    const std::string& user_id = require_str_field(work, "userId");
    const std::string& id = require_str_field(work, "id");
    auto imported = import_legacy_h3_task(state, user_id, [&](const Json& entry) {
        return get_json_str(entry, "generationId") == id || get_json_str(entry, "plannedGenerationId") == id;
    });
    if (imported) return imported;

    if (const auto known = find_known_journal(state, user_id, id)) return read_journal(state, known->path);

    std::vector<JournalFacts> journals;
    try {
        journals = list_journal_facts(state, data_names::journals);
    } catch (const InternalError& error) {
        throw InternalError("无法读取恢复记录", error);
    }
    for (const JournalFacts& facts : journals) {
        if (!has_journal_name(facts.path)) continue;
        if (!facts.problem.empty()) throw ApiError(400, facts.problem);
        if (facts.generation_id == id && facts.user_id == user_id) return read_journal(state, facts.path);
    }
    return std::nullopt;
}
