#include "base/descriptor.h"

#include <cerrno>

#include <unistd.h>

#include "base/error.h"

void throw_last_error()
{
    throw InternalError(std::error_code(errno, std::generic_category()));
}

Descriptor::Descriptor(int number)
    : number_(number)
{
    if (number < 0) throw_last_error();
}

void Descriptor::close()
{
    if (number_ >= 0) ::close(std::exchange(number_, -1));
}

void write_all(int descriptor, std::string_view bytes)
{
    while (!bytes.empty()) {
        const ssize_t count = ::write(descriptor, bytes.data(), bytes.size());
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) throw_last_error();
        bytes.remove_prefix(count);
    }
}
