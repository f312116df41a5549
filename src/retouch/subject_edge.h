#pragma once

#include "image/image.h"

/// Makes all of a photo transparent but the subject that a mask marks, white on black. Both have one size; a
/// pixel of the mask was drawn for `scale` × `scale` of them, and may lie a little beside its place. Where
/// the mask is unsure, the photo itself tells: from the colours of subject and ground nearby follows how much
/// of each a pixel shows, and what is left of it has the subject's colour. So no rim of the old ground stays.
void cut_out_subject(Image& photo, const Image& mask, double scale);
