#pragma once

#include "base/json.h"

/// Replaces renamed model ids in the older settings of an application data document: in `modelConfigs`
/// and in the profiles of the relay pool. Withdrawn preview ids disappear with all that belongs to them;
/// records that meet under one id become one. With `with_defaults` the default models follow as well:
/// they name older models only until there are settings of version 2.
void rewrite_legacy_model_ids(Json& document, bool with_defaults = false);
