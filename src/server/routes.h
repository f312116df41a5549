#pragma once

#include "http/router.h"

/// All routes of the program; the page's files answer what is left.
http::Router build_router();
