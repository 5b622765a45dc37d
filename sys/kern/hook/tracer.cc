#include "kern/hook/tracer.h"

constinit int ktrace_on = 0;
constinit kmutex ktrace_lock = {};
constinit const tracer *ktracer = nullptr;
