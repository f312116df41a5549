#pragma once

#include "base/json.h"
#include "providers/file_part.h"

/// The reference, encoded anew when it has more bytes than the connection accepts: as little as possible is
/// lost on the way from PNG and WebP over JPEG to a smaller picture. `limit_setting` is as stored; null
/// sets none. Throws a refusal when the limit cannot be met.
FormFilePart shrink_reference_image(const FormFilePart& reference, const Json& limit_setting);
