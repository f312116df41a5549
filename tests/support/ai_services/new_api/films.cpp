// Films at /v1/videos. films.json says in which fields the relay looks for what each maker wants; the first
// that is there counts, and all others get lost:
//
//   models     the first pattern that fits
//   seconds, size, ratio, images    where they stand
//   last       where the last frame stands, if not among the images
//   takesFiles whether files of a form reach the maker
//   sizes      what the relay makes of a size; "*" is all others
//   standard   what it fills in

#include <fnmatch.h>

#include <cstdlib>

#include "../pictures.h"
#include "../refusals.h"
#include "../rules.h"
#include "ways.h"

namespace {

const Json& find_maker(const std::string& model)
{
    static const Json makers = parse_json(read_own_file("new_api/films.json"));
    return *std::ranges::find_if(makers, [&](const Json& maker) {
        return ::fnmatch(get_json_str(maker, "models").c_str(), model.c_str(), 0) == 0;
    });
}

/// Texts of a form that the relay doesn't know are further wishes for the maker.
Json read_fields(const RelayOrder& order)
{
    Json fields = order.fields;
    if (order.is_form) fields["metadata"] = order.fields;
    return fields;
}

Json find_first(const Json& fields, const Json& places)
{
    for (const std::string place : places) {
        const Json::json_pointer pointer(place);
        if (fields.contains(pointer)) return fields[pointer];
    }
    return nullptr;
}

Json find_images(const RelayOrder& order, const Json& fields, const Json& maker)
{
    Json images = Json::array();
    if (get_json_flag(maker, "takesFiles")) {
        for (const OrderField& file : order.files) {
            if (file.path == "input_reference") images.push_back(data_url(file));
        }
    }
    Json texts = find_first(fields, get_json_array(maker, "images"));
    if (texts.is_string()) texts = Json::array({texts});
    for (Json& text : texts) images.push_back(std::move(text));
    const Json last = find_first(fields, get_json_array(maker, "last"));
    if (last.is_string()) images.push_back(last);
    return images;
}

Json convert(const RelayOrder& order)
{
    const Json& maker = find_maker(order.model);
    const Json fields = read_fields(order);
    Json film = get_json_object(maker, "standard");
    film.update({{"model", order.model}, {"prompt", get_json_member(fields, "prompt")},
        {"images", find_images(order, fields, maker)}});
    const Json seconds = find_first(fields, maker["seconds"]);
    if (!seconds.is_null()) film["seconds"] = std::atoi(text_of(seconds).c_str());
    for (const char* name : {"size", "ratio"}) {
        const Json wish = find_first(fields, get_json_array(maker, name));
        if (wish.is_string()) film[name] = wish;
    }
    const Json& sizes = get_json_object(maker, "sizes");
    if (film.contains("size") && !sizes.empty()) {
        const std::string size = film["size"];
        film["size"] = sizes.value(size, sizes.value("*", size));
    }
    return film;
}

}

http::Response order_film(AppState& state, const RelayOrder& order)
{
    const http::Response answer = ask_maker(state, order, "/films", convert(order));
    if (answer.status == 200) return answer;
    return http::json(answer.status,
        {{"code", "fail_to_fetch_task"}, {"message", std::get<std::string>(answer.body)}, {"data", nullptr}});
}
