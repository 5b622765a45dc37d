#pragma once

#include "abi/un.h"
