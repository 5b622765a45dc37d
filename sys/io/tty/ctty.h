/*
 * Declares the device switch entry whose open function is cttyopen().
 */
#pragma once

#include "dev/switch/devsw.h"

extern const cdevsw ctty_cdevsw;
