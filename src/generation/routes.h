#pragma once

#include <vector>

#include "http/router.h"

std::vector<http::Route> generation_routes();
