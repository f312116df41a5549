#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "http/body.h"

namespace http {

class Form;

/// One part of a multipart form. What is not read of its content is skipped.
class FormPart {
public:
    std::string name;
    std::optional<std::string> file_name; // present, even empty, for files
    std::optional<std::string> content_type; // type and subtype in lower case

    /// The whole content, once; nothing when it is longer than `limit`.
    std::optional<std::string> read(std::uint64_t limit);

private:
    friend class Form;
    explicit FormPart(Form& form)
        : form_(form)
    {
    }

    Form& form_;
};

/// A multipart form, read in the order of its parts, straight from the connection. A form that breaks
/// off throws Refusal 400, one that passes the body limit of its route Refusal 413.
class Form {
public:
    Form(std::shared_ptr<BodySource> source, std::string_view boundary, std::uint64_t limit);
    Form(const Form&) = delete;
    Form& operator=(const Form&) = delete;

    /// The next part, valid until the next call; null after the last one.
    FormPart* next();

private:
    friend class FormPart;

    /// The content of the current part, piece by piece; empty at its end.
    std::string_view next_piece();
    /// One line without its end.
    std::string next_line();
    void read_part_headers();
    void fill();

    std::shared_ptr<BodySource> source_;
    LimitedBody body_;
    std::string delimiter_; // a line break and the boundary
    std::string buffer_;
    std::size_t begin_ = 0; // of what is unread in the buffer
    bool in_content_ = true; // what stands before the first boundary is skipped like a part
    bool at_end_ = false;
    FormPart part_{*this};
};

}
