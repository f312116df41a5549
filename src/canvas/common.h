#pragma once

#include <string>
#include <string_view>

#include "base/json.h"
#include "http/response.h"
#include "store/state.h"

/// {"canvas": …} and `others`. The canvas goes into the answer as the text in which it is stored.
http::Response canvas_reply(int status, const std::string& canvas_text, const Json& others = Json::object());

/// True for null, and for the id of a project of this owner.
bool user_project_exists(const Json& app_data, std::string_view owner_id, const Json& project_id);

/// Every asset that the state names must be the owner's and lie with this canvas. One that `stored_state`
/// names as well is not looked at: a file that is lost must not keep the rest from being saved. Throws
/// ApiError: 404 "素材不存在", 400 "画布中有不可访问的素材".
void check_canvas_assets_accessible(const AppState& state, std::string_view canvas_id,
    std::string_view owner_id, const Json& canvas_state, const Json& stored_state = nullptr);
