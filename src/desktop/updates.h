#pragma once

#include "desktop/state.h"

// Every change of the update state goes to the page as the event "desktop-update", in the order of the
// changes. One check or download runs at a time; a second one returns the current state. All of these wait
// for the network and throw InternalError.

Json read_update_state(NativeState& native);

/// Asks the feeds for a newer version. Goes on to download it when the user wants that.
Json check_for_updates(NativeState& native);
/// Downloads and checks the version that was found last.
Json download_update(NativeState& native);

/// `value` must be a boolean. Downloads a version that was already found.
Json set_auto_download(NativeState& native, const Json& value);
/// The user has seen the notes of this version.
Json acknowledge_update(NativeState& native);

/// Starts the downloaded package, which puts the new version in place and opens it. The program has to end
/// right afterwards.
void install_update(NativeState& native);

/// Looks for an update once, in the background.
void spawn_startup_update_check(NativeState& native);
