#pragma once

#include "store/state.h"

/// A deletion writes small records before it frees anything. When the disk is full, what can be made anew
/// goes first: edited sounds and the frames that stand for films. Throws nothing.
void make_room_for_deletion(const AppState& state);
