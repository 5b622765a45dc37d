#pragma once

#include "abi/tcp.h"
