#pragma once

#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// Finding objects in a picture on a canvas with the help of outside services. Masks are stored as new
/// assets; the page writes what is answered into the canvas itself.

/// Lists the objects, selects one of them by a click, a box or its place in the list, or names an edit
/// region.
http::Response handle_subjects(AppState& state, const http::Request& request);

/// Selects the object under a click, for services that answer with a mask of two colours.
http::Response handle_sam2(AppState& state, const http::Request& request);
