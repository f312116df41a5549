#include "desktop/config.h"

#include "base/text.h"

const char* const application::version = LUMETRA_VERSION;

UpdateSource built_in_update_source()
{
    const auto feeds = split_words(LUMETRA_UPDATE_FEEDS);
    return {.feeds = {feeds.begin(), feeds.end()}, .public_key = LUMETRA_UPDATE_KEY};
}
