#include "server/start.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <optional>

#include "base/error.h"
#include "base/hash.h"
#include "base/ids.h"
#include "history/cleanup.h"
#include "http/server.h"
#include "media/ffmpeg.h"
#include "records/journals.h"
#include "results/collect.h"
#include "server/end.h"
#include "server/guard.h"
#include "server/health.h"
#include "server/later.h"
#include "server/routes.h"
#include "store/data_folder.h"
#include "store/data_move.h"
#include "store/files.h"
#include "store/last_start.h"
#include "store/leftovers.h"

namespace {

/// Only builds for developers may take the page from Vite (server/interface_files.h).
#ifdef NDEBUG
constexpr bool is_development = false;
#else
constexpr bool is_development = true;
#endif

/// The browser keeps what the page stores for each port. Another program may have taken it meanwhile.
std::unique_ptr<http::Server> listen_again(std::uint16_t last_port)
{
    try {
        return std::make_unique<http::Server>(last_port);
    } catch (const InternalError&) {
        return std::make_unique<http::Server>(0);
    }
}

}

std::optional<std::string> option_value(const std::vector<std::string>& arguments, std::string_view option)
{
    const auto found = std::ranges::find(arguments, option);
    if (found == arguments.end() || found + 1 == arguments.end()) return std::nullopt;
    return *(found + 1);
}

std::uint16_t parse_port(std::string_view text)
{
    if (text.empty()) throw InternalError("cannot parse integer from empty string");
    if (text.size() > 1 && text.front() == '+') text.remove_prefix(1);
    unsigned port = 0;
    for (const char c : text) {
        if (c < '0' || c > '9') throw InternalError("invalid digit found in string");
        port = std::min(port * 10 + static_cast<unsigned>(c - '0'), 65536u);
    }
    if (port > 65535) throw InternalError("number too large to fit in target type");
    return static_cast<std::uint16_t>(port);
}

std::string generate_session_token()
{
    return to_hex(random_bytes(32));
}

std::string take_session_token(const std::vector<std::string>& arguments)
{
    const char* const variable = std::getenv("LUMETRA_SESSION_TOKEN");
    std::string token = variable ? variable : generate_session_token();
    ::unsetenv("LUMETRA_SESSION_TOKEN");
    if (auto given = option_value(arguments, "--session-token")) token = std::move(*given);
    if (token.size() < 32) throw InternalError("会话令牌至少需要 32 个字符");
    return token;
}

std::unique_ptr<AppState> create_app_state(std::string app_dir, std::string data_root,
    std::string session_token, std::string origin, bool development)
{
    auto state = std::make_unique<AppState>();
    state->app_dir = std::move(app_dir);
    state->data_root = std::move(data_root);
    state->session_token = std::move(session_token);
    state->origin = std::move(origin);
    state->development = development;
    return state;
}

Program prepare_data(const std::filesystem::path& app_dir, const CopyProgress& progress, const TellUser& tell)
{
    Program program;
    program.app_dir = app_dir;
    create_private_folder(app_dir);
    program.folders.emplace_back(app_dir);
    program.storage = prepare_storage(app_dir, progress, tell);
    const std::filesystem::path data_root = resolve_data_root(program.storage);
    program.has_data = is_data_folder(data_root);
    std::error_code failure;
    const bool is_same = std::filesystem::equivalent(data_root, app_dir, failure);
    if (failure) throw InternalError(failure);
    if (!is_same) program.folders.emplace_back(data_root);
    return program;
}

void open_server(Program& program, std::uint16_t port, std::string session_token)
{
    const std::filesystem::path& app_dir = program.app_dir;
    program.server
        = port ? std::make_unique<http::Server>(port) : listen_again(read_last_start(app_dir).port);
    note_start(app_dir, {app_dir, get_json_str(program.storage, "dataRoot"), program.server->port()});
    program.state = create_app_state(app_dir, resolve_data_root(program.storage), std::move(session_token),
        "http://127.0.0.1:" + std::to_string(program.server->port()), is_development);
    if (program.has_data) note_data_folder(*program.state);

    finish_journal_writes(DataLock(*program.state));
    clear_media_work(*program.state);

    // File systems keep time less exactly than the clock.
    const auto before = std::filesystem::file_time_type::clock::now() - std::chrono::seconds(1);
    program.state->background.start([&state = *program.state, before](const std::stop_token& stop) {
        remove_leftovers(state, before, stop);
    });
    keep_collecting_results(*program.state);
    schedule_storage_cleanup(*program.state);
}

void serve_program(http::Server& server, AppState& state)
{
    const http::Router router = build_router();
    const AnswerRequest handle = [&](http::Request& request) { return router.handle(state, request); };
    const auto in_time = [&](http::Request& request) { return answer_in_time(state, request, handle); };
    server.serve([&](http::Request& request) { return guard_local_request(state, request, in_time); });
    state.background.end(); // it may still work with the routes
}

void run_headless(const std::vector<std::string>& arguments)
{
    const auto profile = option_value(arguments, "--profile");
    if (!profile) throw InternalError("--headless 必须指定隔离的 --profile 目录");
    const std::filesystem::path app_dir = resolve_app_dir(*profile);
    Program program = prepare_data(app_dir);
    const std::uint16_t port = parse_port(option_value(arguments, "--port").value_or("0"));
    open_server(program, port, take_session_token(arguments));
    if (const auto ready_file = option_value(arguments, "--ready-file")) {
        const std::string& origin = program.state->origin;
        write_json_file(
            *ready_file, {{"origin", origin}, {"profile", app_dir.string()}, {"runtime", server_runtime}});
    }
    end_on_signals(*program.state);
    serve_program(*program.server, *program.state);
}
