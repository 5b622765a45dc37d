#pragma once

#include "dev/switch/devsw.h"

extern const cdevsw ksyms_cdevsw;
