/* The processor as a device. */
#pragma once

struct cfattach;
struct cpu_info;
struct device;

extern cfattach cpu_ca;

extern "C" {
void cpu_identify(device *); /* tells what it is */
void cpu_attach_common(device *, cpu_info *);
}
