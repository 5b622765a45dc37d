/*
 * Declares the UART's autoconf attachment without pulling in driver headers.
 */
#pragma once

struct cfattach;

extern cfattach com_arbus_ca;
