#pragma once

#include <string>

#include "base/json.h"

namespace support {

inline Json node(const char* id, const char* kind, const Json& more = Json::object())
{
    Json value{{"id", id}, {"kind", kind}};
    value.update(more);
    return value;
}

/// "a.output>b.image"
inline Json link(const std::string& text, const Json& more = Json::object())
{
    const auto arrow = text.find('>');
    const auto end = [](const std::string& port) {
        const auto dot = port.find('.');
        return Json{{"nodeId", port.substr(0, dot)}, {"portId", port.substr(dot + 1)}};
    };
    Json value{{"from", end(text.substr(0, arrow))}, {"to", end(text.substr(arrow + 1))}};
    value.update(more);
    return value;
}

}
