#pragma once

struct cfattach;

struct mainbus_attach_args {
    const char *ma_name; /* of the driver that the child is for */
};

extern cfattach mainbus_ca;
