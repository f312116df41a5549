#pragma once

#include <unordered_map>
#include <vector>

#include "base/json.h"

/// A generation of the history with the records of its files in stored order. Valid as long as the document.
struct Work {
    const Json* generation = nullptr; // null: the user has none of that id
    std::vector<const Json*> files;
};

struct JsonHash {
    std::size_t operator()(const Json* value) const { return std::hash<Json>()(*value); }
};
struct JsonEqual {
    bool operator()(const Json* left, const Json* right) const { return json_equal(*left, *right); }
};

/// Works by their ids.
using Works = std::unordered_map<const Json*, Work, JsonHash, JsonEqual>;

/// The works that `ids` name, in one pass over the application data document.
Works find_works(const Json& document, std::string_view user_id, const std::vector<const Json*>& ids);
