/*
 * Feeds multipart bodies to the form reader in pieces of chosen sizes and checks the parts that
 * next and read hand out. Bodies are put together with part and a closing delimiter, and
 * request_with wraps them in a request with a limit for the whole body. A part that is too long
 * makes read return nothing, while a body that is broken or too long ends in a Refusal.
 */
#include "http/forms.h"

#include <gtest/gtest.h>

#include "support/request.h"

namespace {

// The boundary contains a space and so needs quotes. It begins with two hyphens itself, and with
// the two that each delimiter adds, the line in the body is "----x y".
constexpr auto form_type = "multipart/form-data; boundary=\"--x y\"";

/// Hands out a body in small pieces, so that every border falls into every place.
class SlowBody : public support::TextBody {
public:
    SlowBody(std::string text, std::size_t step)
        : TextBody(std::move(text))
        , step_(step)
    {
    }
    std::size_t read(char* target, std::size_t size) override
    {
        return TextBody::read(target, std::min(size, step_));
    }

private:
    std::size_t step_;
};

http::Request request_with(
    const std::string& body, std::size_t step = SIZE_MAX, std::uint64_t limit = 1 << 30)
{
    http::Request request("POST", "/", {{"content-type", form_type}}, std::make_shared<SlowBody>(body, step));
    request.set_route({}, limit);
    return request;
}

std::string part(const std::string& headers, const std::string& content)
{
    // The line break after the content belongs to the next delimiter and must not show up in what
    // is read.
    return "----x y\r\n" + headers + "\r\n\r\n" + content + "\r\n";
}

TEST(Forms, ReadsPartsInOrderHoweverTheirBytesArrive)
{
    // Starts like a delimiter, "\r\n----x", but goes on with a line break instead of the space.
    // The reader has to give such bytes back as content.
    const std::string content = "a\r\n----x\r\n\r\n----\r\0b\r"
                                "\r\n--"
        + std::string(70'000, 'z');
    // The parts vary what senders may vary: text before the first delimiter, the case and order of
    // headers, escaped quotes and a semicolon in a file name, and names without quotes.
    const std::string body = "preamble\r\n" + part("Content-Disposition: form-data; name=\"prompt\"", "")
        + part("content-type: Image/PNG; Q=A\r\n"
               "Content-Disposition: form-data; filename=\"山 \\\"1\\\";.png\"; name=\"image[]\"",
            content)
        + part("Content-Disposition: form-data; name=skipped; filename=\"\"", content)
        + part("Content-Disposition: form-data; name=last\r\nContent-Type: nonsense", "end") + "----x y--";
    // One byte at a time splits every delimiter, while 1 << 20 exceeds the whole body and delivers
    // it at once.
    for (const std::size_t step : {1, 7, 4096, 1 << 20}) {
        const auto form = request_with(body, step).form();
        const auto* first = form->next();
        ASSERT_TRUE(first);
        EXPECT_EQ(first->name, "prompt");
        // No file name differs from an empty one, which the third part has.
        EXPECT_FALSE(first->file_name);

        auto* second = form->next();
        ASSERT_TRUE(second);
        EXPECT_EQ(second->name, "image[]");
        EXPECT_EQ(second->file_name, "山 \"1\";.png");
        // Only the type is put in lower case; its parameter stays as sent.
        EXPECT_EQ(second->content_type, "image/png; Q=A");
        EXPECT_EQ(second->read(content.size()), content);

        auto* third = form->next();
        ASSERT_TRUE(third);
        EXPECT_EQ(third->file_name, "");
        // One byte less than the content is too little, whereas the exact size was enough above.
        // The rest of the part is skipped, and the next one is still found.
        EXPECT_EQ(third->read(content.size() - 1), std::nullopt);

        auto* last = form->next();
        ASSERT_TRUE(last);
        EXPECT_EQ(last->name, "last");
        EXPECT_FALSE(last->content_type);
        EXPECT_EQ(last->read(3), "end");
        EXPECT_FALSE(form->next());
        EXPECT_FALSE(form->next());
    }
}

TEST(Forms, RefusesWhatIsBrokenOffOrTooLong)
{
    // Gives 0 if all parts were read, 1 if a part exceeded its own limit, and otherwise the status
    // of the refusal.
    const auto status_of = [](const std::string& body, std::uint64_t limit, std::uint64_t part_limit) {
        try {
            const auto form = request_with(body, 1000, limit).form();
            while (auto* part = form->next()) {
                if (!part->read(part_limit)) return 1;
            }
            return 0;
        } catch (const http::Refusal& refusal) {
            return refusal.status;
        }
    };
    const std::string whole
        = part("Content-Disposition: form-data; name=a", std::string(5000, 'a')) + "----x y--\r\n";
    EXPECT_EQ(status_of(whole, 1 << 20, 5000), 0);
    EXPECT_EQ(status_of(whole, 3000, 2000), 1) << "the limit of the part was reached first";
    // The part alone would fit with its 5000 bytes, but the body as a whole may have only 3000.
    EXPECT_EQ(status_of(whole, 3000, 5000), 413);
    // Cuts the body before its start, within the headers, within the content, and just before the
    // last "--", where the delimiter no longer marks the end.
    for (const std::size_t size : {std::size_t(0), std::size_t(20), std::size_t(4000), whole.size() - 4}) {
        EXPECT_EQ(status_of(whole.substr(0, size), 1 << 20, 5000), 400) << size;
    }
}

TEST(Forms, WantAMultipartTypeWithABoundary)
{
    // The body is a proper end of a form, so only the type can be the reason for the refusal.
    for (const char* type :
        {"", "application/json", "multipart/form-data", "multipart/form-data; boundary="}) {
        const auto request = support::make_request("POST", "/", {{"content-type", type}}, "----x y--");
        EXPECT_THROW(request.form(), http::Refusal) << type;
    }
}

}
