#pragma once

#include <string>

/// Gives a profile that is not in use the providers that users have, all played at `base_url`, and turns on
/// the models that they play. A later call only corrects the addresses: what the user has changed meanwhile
/// stays.
void set_up_profile(const std::string& profile, const std::string& base_url);
