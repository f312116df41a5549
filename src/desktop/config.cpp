#include "desktop/config.h"

#include "base/text.h"

const char* const application::version = LUMETRA_VERSION;
const char* const application::platform = LUMETRA_PLATFORM;

UpdateSource built_in_update_source()
{
    const auto feeds = split_words(LUMETRA_UPDATE_FEEDS);
    return {.feeds = {feeds.begin(), feeds.end()}, .public_key = LUMETRA_UPDATE_KEY};
}
