/* The thread that runs on a CPU when nobody else wants to. */
#pragma once

struct cpu_info;

extern "C" int create_idle_lwp(cpu_info *); /* 0, or it panics */
