#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "http/client.h"

/// A file of a generation's form. Copies share its bytes.
struct FormFilePart {
    std::string field_name;
    std::string file_name;
    std::string content_type; // "application/octet-stream" when the form declares none
    std::shared_ptr<const std::string> bytes;
};

/// The files of one generation, the same for each of its submissions.
struct GenerationFiles {
    std::vector<FormFilePart> references; // pictures, in the order in which the provider gets them
    std::vector<FormFilePart> form_files; // every file of the form, in its order
    std::optional<FormFilePart> mask;
};

/// The file as a field of an outgoing form. Throws InternalError when its content type is malformed.
http::FormField make_file_field(std::string name, const FormFilePart& file);
