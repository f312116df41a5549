#pragma once

#include <vector>

#include "desktop/gtk/glib.h"

/// The program's icon in all its sizes, with transparency.
std::vector<Owned<GdkPixbuf>> load_icons();
