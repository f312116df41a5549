#pragma once

#include "store/state.h"

/// When the disk is full, what can be made anew goes first: the frames that stand for films, and in these
/// folders of each canvas edited sounds and small copies of pictures.
inline constexpr const char* remakeable_canvas_folders[] = {"audio-cache", "thumbnails"};

/// What is ordered has to find room. Called before a new order writes or sends anything. Throws ApiError 400
/// "UPSTREAM_REJECTED" when less than 100 MB are free in the data folder.
void require_room_for_order(const AppState& state);

/// A deletion writes small records before it frees anything. Throws nothing.
void make_room_for_deletion(const AppState& state);
