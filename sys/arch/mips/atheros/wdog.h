/*
 * Offers the watchdog's attachment to the tables of device configuration.
 */
#pragma once

extern struct cfattach wdog_ca;
