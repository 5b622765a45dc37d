/*
 * Declares the error numbers' variable, one plain global that all code of a program shares.
 */
#pragma once

#include "abi/errno.h"

extern "C" int errno;
