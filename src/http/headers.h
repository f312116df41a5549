#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace http {

/// Header lines in their order. Names compare without regard to case.
class Headers {
public:
    Headers() = default;
    Headers(std::initializer_list<std::pair<std::string, std::string>> lines)
        : lines_(lines)
    {
    }

    /// The first value of that name.
    std::optional<std::string_view> get(std::string_view name) const;
    void add(std::string name, std::string value);
    /// Replaces every line of that name by one.
    void set(std::string name, std::string value);
    void remove(std::string_view name);

    auto begin() const { return lines_.begin(); }
    auto end() const { return lines_.end(); }

private:
    std::vector<std::pair<std::string, std::string>> lines_;
};

/// The value of the parameter `name` in a header such as: form-data; name="file"; filename="a.png"
std::optional<std::string> header_parameter(std::string_view header, std::string_view name);

/// Visible ASCII and tabs only. A value with any other byte may not be sent, and counts as absent
/// where one is received.
bool is_header_text(std::string_view value);

}
