#pragma once

#include "image/image.h"

/// Gaussian blur. Beyond the border the nearest edge pixel counts on.
void blur(GreyImage& image, float standard_deviation);
