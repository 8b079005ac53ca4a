// What nearly every test needs, compiled once.
#pragma once

#include <gmock/gmock.h>

#include "base/precompiled.h"
