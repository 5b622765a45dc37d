/* The USB 1.1 host controller on the chip. */
#pragma once

struct cfattach;

extern cfattach ohci_arbus_ca;
