#pragma once

#include "http/client.h"
#include "providers/file_part.h"

/// A sound as the field `file` of an outgoing form. Throws ApiError 400 when its type is malformed.
http::FormField make_audio_field(const FormFilePart& sound);
