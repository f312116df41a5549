#pragma once

#include <string>
#include <string_view>

#include "base/json.h"
#include "image/image.h"
#include "providers/json_body.h"
#include "providers/route.h"
#include "retouch/subject_replies.h"
#include "store/state.h"

/// The outside services that find objects in a picture. They get every picture stretched to one size.

inline constexpr std::uint32_t sent_picture_side = 2048;

/// A picture on its way to a service.
class SubjectOrder {
public:
    /// `protocol` is "fal-ai-detection" or "fal-ai-segmentation". Throws ApiError when no model serves
    /// it.
    SubjectOrder(AppState& state, std::string_view protocol, Image picture);

    /// What is to be cut out, in pixels of the picture. `key` is the name that the service has for clicks,
    /// `label` what marks them as part of the object.
    void point_at(const Click& click, const char* key, Json label);
    void frame(const SelectionRect& box);
    void set(const Json& options) { body_.value.update(options); }

    /// Sends the order and returns the answer. A request id reaches a service only once, whatever became of
    /// it: its record is written into the canvas's folder before. Takes the data lock. Throws ApiError,
    /// 409 for a request id that was used before.
    Json send(std::string_view canvas_id, const std::string& request_id, const std::string& action) const;

private:
    AppState& state_;
    UpstreamRoute route_;
    JsonBody body_;
    double scale_x_;
    double scale_y_;
};
