/* The USB 2.0 host controller on the chip. */
#pragma once

struct cfattach;

extern cfattach ehci_arbus_ca;
