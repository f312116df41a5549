#pragma once

#include "base/resources.h"

/// The files compiled into the window's module: its script for the page and the icons.
extern "C" const EmbeddedFile window_files[];
