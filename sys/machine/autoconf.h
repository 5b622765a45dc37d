/* What autoconfiguration tells the machine of each device. */
#pragma once

struct device;

extern "C" {
void device_register(device *, void *aux); /* before its driver attaches */
void device_register_post_config(device *, void *aux);
}
