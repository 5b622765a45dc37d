/*
 * Interfaces "wire0" and "wire1": the driver of the plain packet ports that the board in software
 * has. What is at the other end is the business of the program that runs the board; their link is
 * down where nothing is.
 *
 * Tests make and destroy them by name. In the image that starts from a network they are devices.
 */
#pragma once

/* From then on they can be made. */
void wire_init();

/* Make both, and enter them in the tree of devices, where the root is looked for. */
void wire_attach_devices();
