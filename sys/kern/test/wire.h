/*
 * Interfaces for tests, "wire0" and "wire1": the driver of the plain packet ports that the board in
 * software has. They are made and destroyed by name. What is at the other end is the business of
 * the program that runs the board; their link is down where nothing is.
 */
#pragma once

/* From then on they can be made. */
void wire_init();
