/*
 * Formats the processor's name into one static buffer, cut at 127 characters, and hands out its
 * address.
 */
#include "kern/cpu/model.h"

static constinit char cpu_model[128] = {};

void cpu_setmodel(const char *format, ...)
{
    va_list args;
    va_start(args, format);
    vsnprintf(cpu_model, sizeof(cpu_model), format, args);
    va_end(args);
}

const char *cpu_getmodel()
{
    return cpu_model;
}
