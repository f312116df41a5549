#pragma once

#include <cstdint>

#include "http/request.h"
#include "http/response.h"
#include "image/image.h"
#include "store/state.h"

/// Names what lies under a click on a picture.
http::Response handle_mark_label(AppState& state, const http::Request& request);

/// A white disc on a transparent square. Pixels at exactly `radius` from its centre belong to it.
Image draw_mark_circle_mask(std::uint32_t side, std::uint32_t cx, std::uint32_t cy, std::uint32_t radius);
