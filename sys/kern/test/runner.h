/* The test image's last step of start-up, in place of the work that a kernel would go on to. */
#pragma once

/* Asks for a group on the console, runs it, and reboots; panics when a check failed. */
[[noreturn]] void ktest_main();
