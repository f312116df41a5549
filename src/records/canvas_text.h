#pragma once

#include <cstddef>

/// The longest text that a canvas keeps in one place: a message, an answer, a card of text. In characters.
inline constexpr std::size_t longest_canvas_text = 100'000;
