/* AES for any processor, in constant time. */
#pragma once

#include "crypto/aes/aes.h"

extern "C" const aes_impl aes_bear_impl;
