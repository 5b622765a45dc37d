/*
 * The headers of this folder that only include one of `arch/`, like this one, are the places that
 * say which processor the kernel is built for.
 */
#pragma once

#include "arch/mips/cpu/md_records.h"
