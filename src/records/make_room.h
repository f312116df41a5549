#pragma once

#include "store/state.h"

/// What is ordered has to find room. Called before a new order writes or sends anything. Throws ApiError 400
/// "UPSTREAM_REJECTED" when less than 100 MB are free in the data folder.
void require_room_for_order(const AppState& state);

/// A deletion writes small records before it frees anything. When the disk is full, what can be made anew
/// goes first: edited sounds and the frames that stand for films. Throws nothing.
void make_room_for_deletion(const AppState& state);
