#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "http/server.h"
#include "store/folder_lock.h"
#include "store/state.h"
#include "store/storage.h"

/// What follows the first argument that equals `option`.
std::optional<std::string> option_value(const std::vector<std::string>& arguments, std::string_view option);

/// Digits, with an optional "+" before them. Throws InternalError.
std::uint16_t parse_port(std::string_view text);

/// 64 hexadecimal digits from the secure random source.
std::string generate_session_token();

/// The token that the start was given: in its arguments, which every user of the machine can read, or in
/// LUMETRA_SESSION_TOKEN, which is removed, so that no other program inherits it. Else a new one. Throws
/// InternalError for a short one.
std::string take_session_token(const std::vector<std::string>& arguments);

std::unique_ptr<AppState> create_app_state(std::string app_dir, std::string data_root,
    std::string session_token, std::string origin, bool development);

struct Program {
    std::filesystem::path app_dir;
    std::vector<FolderLock> folders; // profile and data
    Json storage; // storage.json
    bool has_data = false; // from earlier runs
    std::unique_ptr<http::Server> server; // this and the state are there after open_server()
    std::unique_ptr<AppState> state;
};

/// The first half of every start, with and without a window: locks the folders and puts the data in place.
/// Whatever refuses the start later, the next one finds them ready. Throws InternalError.
Program prepare_data(const std::filesystem::path& app_dir, const CopyProgress& progress = {},
    const TellUser& tell = tell_standard_error);

/// The second half: binds the port. Port 0: that of the last start, else any free one. Connections wait until
/// serve_program(). Throws InternalError.
void open_server(Program& program, std::uint16_t port, std::string session_token);

/// Answers requests until the server is stopped or the program ends.
void serve_program(http::Server& server, AppState& state);

/// Starts the server without a window and answers requests until the program ends. Throws
/// InternalError when a step of the start fails.
void run_headless(const std::vector<std::string>& arguments);
