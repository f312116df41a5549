#include "nodes/speech_text.h"

#include <gtest/gtest.h>

#include "support/folder.h"
#include "support/places.h"

namespace {

/// The page's own tests read the same file: every word is paid, so it has to be one that the card shows.
TEST(SpeechText, IsWhatTheCardShows)
{
    const Json shared = parse_json(file_text(support::source_dir() + "/tests/nodes/spoken_texts.json"));
    PortValues values(shared["dataflow"]);
    for (const auto& [id, expected] : shared["speech"].items()) {
        EXPECT_EQ(find_speech_text(values, *values.find_node(id)), expected.get<std::string>()) << id;
    }
}

}
