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

/// The program ready to serve: its data in place, its port bound. Connections wait until serve_program().
struct Program {
    std::vector<FolderLock> folders; // profile and data
    Json storage; // storage.json
    std::unique_ptr<http::Server> server;
    std::unique_ptr<AppState> state;
};

/// The start that the program with and without a window have in common. Port 0: that of the last start, else
/// any free one. Throws InternalError.
Program prepare_program(const std::filesystem::path& app_dir, std::uint16_t port, std::string session_token,
    const CopyProgress& progress = {}, const TellUser& tell = tell_standard_error);

/// Answers requests until the server is stopped or the program ends.
void serve_program(http::Server& server, AppState& state);

/// Starts the server without a window and answers requests until the program ends. Throws
/// InternalError when a step of the start fails.
void run_headless(const std::vector<std::string>& arguments);
