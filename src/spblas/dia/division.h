#pragma once

#include "common/division.h"
