#include "base/resources.h"

#include "base/error.h"

std::string_view resource_text(std::string_view name)
{
    for (const EmbeddedFile* file = resource_files; file->name; ++file) {
        if (file->name == name) return file->content();
    }
    throw InternalError("no embedded file " + std::string(name));
}
