#pragma once

#include <string>

#include "base/json.h"
#include "image/image.h"
#include "providers/file_part.h"
#include "providers/route.h"

/// Makes the pictures and the mask of an order such that the service takes them: smaller or of another type
/// only as far as it demands, and never smaller than what is ordered. To be called once, before the journal
/// is written.
///
/// The answer to an edit has to fit its source. So where the model makes no picture of that shape, the source
/// is laid with margins into the nearest one that it makes. The journal gets a note of it, `sentFrame`:
/// {"width", "height", "left", "top", "pictureWidth", "pictureHeight"}, by which cut_out_source finds the
/// picture in the answer.
///
/// Throws a refusal when a picture cannot be made to fit.
void fit_pictures(GenerationFiles& files, const UpstreamRoute& route, Json& journal);

/// What the model is told of the margins that its picture has got, to be put behind the prompt. Empty
/// without.
std::string explain_sent_margins(const Json& journal);

/// Cuts out of an answer what was the source, with the source's shape. An answer of quite another shape than
/// was ordered stays as it is, and so does one to an order without such a note.
void cut_out_source(const Json& journal, Image& answer);
