#pragma once

#include "abi/in.h"
#include <sys/socket.h>

using in_addr_t = std::uint32_t;
using in_port_t = std::uint16_t;
