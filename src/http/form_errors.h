#pragma once

#include "base/error.h"
#include "http/body.h"

namespace http {

/// Runs one step of reading a form. A form that breaks off there is answered with `message`; one over the
/// limit of its route keeps its own answer.
template <class Step>
auto with_form_message(const char* message, const Step& step)
{
    try {
        return step();
    } catch (const Refusal& refusal) {
        if (refusal.status != 400) throw;
        throw bad_request_error(message);
    }
}

}
