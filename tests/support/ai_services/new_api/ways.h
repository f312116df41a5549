#pragma once

#include "order.h"

/// How the relay hands an order on to each maker. What he answers comes back in the relay's form; a refusal
/// stays as it is.

http::Response order_openai_picture(AppState& state, const RelayOrder& order);
http::Response order_seedream_picture(AppState& state, const RelayOrder& order);
http::Response order_dashscope_picture(AppState& state, const RelayOrder& order);
http::Response order_flux_picture(AppState& state, const RelayOrder& order);
http::Response order_resold_picture(AppState& state, const RelayOrder& order);
http::Response order_imagen_picture(AppState& state, const RelayOrder& order);
http::Response order_grok_picture(AppState& state, const RelayOrder& order);
/// Google's own form, bought from a relay that has only OpenAI's: shape and size get lost.
http::Response order_google_picture_by_chat(AppState& state, const RelayOrder& order);

http::Response order_film(AppState& state, const RelayOrder& order);

http::Response order_minimax_speech(AppState& state, const RelayOrder& order);
