#pragma once

#include <memory>
#include <string>
#include <vector>

#include "http/server.h"
#include "store/state.h"

/// 64 hexadecimal digits from the secure random source.
std::string generate_session_token();

std::unique_ptr<AppState> create_app_state(std::string app_dir, std::string data_root,
    std::string session_token, std::string origin, bool development);

/// Answers requests until the server is stopped or the program ends.
void serve_program(http::Server& server, AppState& state);

/// Starts the server without a window and answers requests until the program ends. Throws
/// InternalError when a step of the start fails.
void run_headless(const std::vector<std::string>& arguments);
