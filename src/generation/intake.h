#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "http/request.h"
#include "providers/file_part.h"
#include "providers/route.h"
#include "store/state.h"

/// The text parts of a generation's form by their names. Of several with one name the last counts.
using GenerationTextFields = std::map<std::string, std::string, std::less<>>;

/// Empty when there is no such field.
const std::string& form_text_field(const GenerationTextFields& fields, std::string_view name);

struct GenerationForm {
    GenerationTextFields texts;
    std::vector<FormFilePart> files; // in the order of the form
};

/// Pictures have none but that of the whole request: what lies on a canvas can be sent.
struct GenerationFormLimits {
    std::uint64_t bytes_of_a_file = 50u << 20;
    std::uint64_t bytes_of_all_files = 180u << 20;
    std::size_t files = 24; // pictures included
};

/// Reads the whole form. Throws ApiError for parts that are too long or too many, Refusal when the
/// request has no form.
GenerationForm read_generation_form(const http::Request& request, const GenerationFormLimits& limits = {});

/// A generation that may be ordered.
struct GenerationOrder {
    std::string user_id;
    std::string request_id;
    GenerationTextFields texts;
    std::string model_id;
    UpstreamRoute route;
    std::vector<UpstreamRoute> backups; // the model's other routes, in their order
    Json agreed_price; // of one result over the first route, as the button named it; null where it named none
    std::string prompt;
    std::uint64_t quantity = 1;
    Json canvas_job; // the edit of a canvas picture that wants this generation, else null
    Json local_edit; // as sent, else null
    GenerationFiles files;
};

/// Checks everything about a new request, with its references. Stores nothing. Throws InternalError.
GenerationOrder check_generation_order(
    AppState& state, std::string user_id, std::string request_id, GenerationForm form);
