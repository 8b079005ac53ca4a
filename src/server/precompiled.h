// Compiled once, since nearly every file here needs it.
#pragma once

#include "base/precompiled.h"
#include "core/agent/live_sessions.h"
#include "server/state.h"
