#pragma once

#include <cstdint>
#include <string_view>

#include "image/image.h"

/// What the services do to pictures. It needs no model, but shows that the right place was meant.

/// A place in a picture.
struct Place {
    std::uint32_t x = 0;
    std::uint32_t y = 0;
    std::uint32_t width = 0;
    std::uint32_t height = 0;
};

/// Continues what stands in that place over the whole picture.
void fill_around(Image& picture, const Place& place);

/// Lets what surrounds the marked pixels grow over them: what stood there is gone. Marked margins are filled
/// from the rest.
void fill_marked(Image& picture, const GreyImage& marked);

/// Marks what lies under the red veil with which a selection is drawn on a picture.
GreyImage find_veiled(const Image& picture);

/// A red sun in the middle of the marked pixels.
void draw_sun(Image& picture, const GreyImage& marked);

/// Marks the subject: what has an outline and does not touch the picture's border. An oval in the middle when
/// there is no such thing.
GreyImage find_subject(const Image& picture);

/// The marked part on a transparent ground.
void cut_out(Image& picture, const GreyImage& marked);

/// Only the marks: white on black.
void show_marks(Image& picture, const GreyImage& marked);

/// Paints everything one and a half pixels beside its place, a little off in colour and with other grain, as
/// a model does that makes the whole picture anew.
void repaint(Image& picture);
