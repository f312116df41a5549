#pragma once

#include "desktop/state.h"

/// Passes a call of the page on to the command that it names, and its answer back. Returns at once.
void answer_page_call(NativeState& native, PageCall call);
