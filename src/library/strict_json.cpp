#include "library/strict_json.h"

#include <vector>

#include "base/error.h"

namespace {

constexpr std::size_t deepest_level = 128;

/// Builds the value from what the parser reads.
class Builder : public nlohmann::json_sax<Json> {
public:
    StrictJson take() { return std::move(result_); }

    bool null() override { return put(nullptr); }
    bool boolean(bool value) override { return put(value); }
    bool number_integer(number_integer_t value) override { return put(value); }
    bool number_unsigned(number_unsigned_t value) override { return put(value); }
    bool number_float(number_float_t value, const string_t&) override { return put(value); }
    bool string(string_t& value) override { return put(std::move(value)); }
    bool binary(binary_t&) override { return false; }

    bool start_object(std::size_t) override { return open(Json::object()); }
    bool end_object() override { return close(); }
    bool start_array(std::size_t) override { return open(Json::array()); }
    bool end_array() override { return close(); }
    bool key(string_t& name) override
    {
        const auto [member, is_new] = open_.back()->emplace(std::move(name), nullptr);
        if (!is_new) result_.has_repeated_keys = true;
        member_ = &*member;
        return true;
    }

    bool parse_error(std::size_t, const std::string&, const Json::exception& error) override
    {
        throw InternalError("JSON 内容无效", LogText{error.what()});
    }

private:
    Json& place()
    {
        if (open_.empty()) return result_.value;
        if (open_.back()->is_object()) return *member_;
        return open_.back()->emplace_back();
    }

    bool put(Json value)
    {
        place() = std::move(value);
        return true;
    }

    bool open(Json value)
    {
        if (open_.size() == deepest_level) throw InternalError("JSON 嵌套超过 128 层");
        Json& opened = place();
        opened = std::move(value);
        open_.push_back(&opened);
        return true;
    }

    bool close()
    {
        open_.pop_back();
        return true;
    }

    StrictJson result_;
    std::vector<Json*> open_; // from the outside to the inside
    Json* member_ = nullptr; // whose value comes next
};

}

StrictJson parse_strict_json(std::string_view text)
{
    if (text.starts_with("\xEF\xBB\xBF")) throw InternalError("JSON 以字节顺序标记开头");
    if (text.find('\0') != std::string_view::npos) throw InternalError("JSON 含有空字符");
    Builder builder;
    Json::sax_parse(text, &builder);
    return builder.take();
}
