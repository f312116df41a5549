#pragma once

#include <string_view>
#include <utility>

/// Throws the last failure of the operating system as an InternalError.
[[noreturn]] void throw_last_error();

/// An open file or pipe, closed at the end.
class Descriptor {
public:
    /// What a call of the operating system has returned. Throws its failure when that is negative.
    explicit Descriptor(int number);
    Descriptor(Descriptor&& other) noexcept
        : number_(std::exchange(other.number_, -1))
    {
    }
    ~Descriptor() { close(); }

    void close();
    operator int() const { return number_; }

private:
    int number_;
};

/// Throws InternalError.
void write_all(int descriptor, std::string_view bytes);
