#pragma once

#include "abi/types.h"
