#pragma once

#include <vector>

#include "http/router.h"

std::vector<http::Route> nodes_routes();
