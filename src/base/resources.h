#pragma once

#include <string_view>

/// A file compiled into the program.
struct EmbeddedFile {
    const char* name; // its path, such as "models/catalog.json"
    const char* begin;
    const char* end;

    std::string_view content() const { return {begin, end}; }
};

/// The JSON files of src/. Each table ends with an entry without a name.
extern "C" const EmbeddedFile resource_files[];

/// The built page. Only the program holds it; the tests have a small one of their own.
extern "C" const EmbeddedFile page_files[];

/// A JSON file below src/ by its path there. It must exist.
std::string_view resource_text(std::string_view name);
