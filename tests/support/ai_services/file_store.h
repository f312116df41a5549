#pragma once

#include <chrono>
#include <string>
#include <string_view>

#include "http/request.h"
#include "store/state.h"

/// Where the services keep their results: the data folder of the stand-in. Addresses and tasks stay valid
/// when it is started again.

/// How long the services take; nothing for tests.
struct Pace {
    std::chrono::milliseconds value{0};
};

/// Works for `steps` times the pace.
void take_time(AppState& state, double steps);

/// Serves the folder on a port of its own, as slowly as a real network. Returns the port: the wanted one if
/// it is free.
int serve_files(AppState& state, int wanted_port);

/// Stores a result and returns its address, which ends in the extension if there is one.
std::string store_result(AppState& state, std::string_view extension, std::string_view bytes);
std::string read_result(const AppState& state, const std::string& url);

/// A task that will have this result after `steps` times the pace. Its id says all that is to be known.
std::string start_task(AppState& state, const std::string& result_url, double steps);
/// The address of its result; empty while it runs.
std::string find_task_result(AppState& state, const std::string& task_id);

/// The services' own address, as the request has reached them: over HTTP or HTTPS.
std::string own_origin(const AppState& state, const http::Request& request);
