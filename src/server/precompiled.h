// What nearly every file here needs, compiled once.
#pragma once

#include "base/precompiled.h"
#include "core/agent/live_sessions.h"
#include "server/state.h"
