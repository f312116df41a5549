#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "providers/families.h"
#include "providers/route.h"

/// What a maker calls the size of a film of that shape.
struct FilmSize {
    OutputSize shape;
    const char* word;
};

/// Where an order carries a picture: places in its JSON, of which "/images/-" is the next one in a list. A
/// form has the picture as a file under the first of these names.
struct PicturePlaces {
    const char* first;
    const char* second = nullptr;
};

/// The films of one maker, as relays take orders for them at /v1/videos: a row of the table in
/// film_families.cpp. A field that the maker doesn't read is dropped without a word, and the film is paid. So
/// each picture stands where the maker's relays look for it; nowhere are there more than two copies.
struct FilmFamily {
    std::string_view names = {}; // "one|another": what its models are called; "wan*i2v" has both parts
    std::string_view frame_mode = {}; // or the model's setting "videoV1FrameFieldMode"

    /// As the model's settings say, or the one in which pictures arrive.
    enum class Body { as_set, json, form };
    Body body = Body::as_set;

    std::span<const FilmSize> sizes = {}; // empty where nobody knows them
    std::span<const FilmSize> ratios = {}; // of a maker who is told the shape in "metadata"

    std::uint32_t usual_seconds = 6; // when the user chose none; 0: relays fill in the maker's own
    bool reads_duration = false; // a number; the others read only the text `seconds`

    std::size_t least_pictures = 0;
    std::size_t max_pictures = 6;
    std::size_t least_references = 0; // so many pictures are none of them frames; 0 where that cannot be
    PicturePlaces first_frame{"/input_reference", "/images/-"};
    PicturePlaces last_frame{"/input_reference_end", "/images/-"};
    PicturePlaces references{"/image_urls/-/image_url"}; // all further pictures
    bool takes_plain_base64 = false; // in place of data URLs
    const char* mode_with_last_frame = nullptr;
    bool is_told_quality = false; // "2K" in the place of a size, where the user chose one
};

/// The family of the route's model. One that nobody knows gets what most relays understand.
const FilmFamily& find_film_family(const UpstreamRoute& route);
