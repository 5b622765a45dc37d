#pragma once

#include "abi/if.h"
#include "abi/sockio.h"
