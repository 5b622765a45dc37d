#pragma once

#include "lib/libkern/string.h"
