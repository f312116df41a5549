#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "records/journals.h"
#include "store/state.h"

/// Who still works? The program asks before it closes, and a canvas before it is deleted or gives back its
/// files. Both read the records of work on canvases and the journals of generations. They differ in what they
/// call ended, and agree on what counts no longer although its record does not say so:
/// - speech and transcriptions whose answer no request of this process waits for;
/// - a generation of which nothing can be expected any more, with the picture edit that wanted it;
/// - everything a day after its order. Records without a time count on.
/// What waits for the disk in memory (store/unwritten.h) always counts.

/// How much work of the whole program is unfinished. Throws InternalError when a folder or a record cannot be
/// read.
std::uint32_t count_unfinished_work(const DataLock& lock);

/// True while work on the canvas is unfinished: an edit, an outpainting, speech or a generation that names
/// it. Takes no lock; a caller that acts on the answer holds it. Throws InternalError when a record cannot
/// be read.
bool has_unfinished_work(const AppState& state, std::string_view canvas_id);

/// The ids of the pictures and films of the last day whose order was not cut off: each is being made, or has
/// ended. Takes no lock. Throws InternalError when the journals cannot be listed.
std::unordered_set<std::string> list_sound_generations(const AppState& state);

/// The journals of the generations whose results are still to be fetched or saved, and that no request is
/// ordering right now. Those that are `interrupted` have tasks of which nobody could tell anything. Takes no
/// lock. Throws InternalError when the journals cannot be listed.
std::vector<JournalFacts> list_awaited_generations(const AppState& state);
