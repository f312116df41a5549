#pragma once

#include <cstddef>
#include <initializer_list>
#include <string_view>

#include "base/json.h"

/// Goes through JSON text without building values, ten times as fast as parse_json. It checks what it passes:
/// text that parse_json refuses throws InternalError here, too. Keys and texts are given as they are written,
/// without their quotes.
class JsonScanner {
public:
    explicit JsonScanner(std::string_view text)
        : text_(text)
    {
    }

    /// The first character of the next value; 0 at the end.
    char peek();

    /// Passes over the next value and returns its text.
    std::string_view skip_value();

    /// Goes through the object that comes next. `visit(key)` passes over the value of the key.
    template <class Visit>
    void members(const Visit& visit)
    {
        if (!open('{', '}')) return;
        do {
            const std::string_view key = skip_key();
            visit(key);
        } while (has_more('}'));
    }

    /// Goes through the array that comes next. `visit()` passes over one element.
    template <class Visit>
    void elements(const Visit& visit)
    {
        if (!open('[', ']')) return;
        do {
            visit();
        } while (has_more(']'));
    }

    /// Nothing but white space may follow.
    void finish();

    /// How much of the text was passed.
    std::size_t position() const { return at_; }
    std::string_view passed_since(std::size_t begin) const { return text_.substr(begin, at_ - begin); }

private:
    bool open(char bracket, char closing);
    bool has_more(char closing);
    std::string_view skip_key();
    void skip_text();
    void skip_number();
    void skip_word(std::string_view word);
    void check_token(std::size_t begin) const;

    std::string_view text_;
    std::size_t at_ = 0;
    int depth_ = 0;
};

/// An object with only these members of the object whose text this is; the others are not parsed.
Json parse_json_members(std::string_view object, std::initializer_list<std::string_view> keys);
