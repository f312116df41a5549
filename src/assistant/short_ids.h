#pragma once

#include <string>
#include <string_view>
#include <unordered_map>

#include "base/json.h"

/// The ids of a canvas as a model gets them. Their first characters tell them apart, cost a quarter of the
/// whole, and are not miscopied.
class ShortIds {
public:
    explicit ShortIds(const Json& dataflow);

    std::string shorten(std::string_view json) const;
    std::string restore(std::string_view json) const;

private:
    using Names = std::unordered_map<std::string, std::string>;
    static std::string replace(std::string_view json, const Names& names, std::size_t length);

    Names short_; // by whole id
    Names whole_; // by short id
};
