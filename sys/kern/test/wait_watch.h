/* How long others may be kept waiting in a test. The image that measures does not look. */
#pragma once

#ifdef KERNEL_ADDRESS_CHECKS

/* Begin to look. Programs find the limit as the setting debug.longest_wait. */
void start_wait_watch();

/* In milliseconds; 0: for ever, where a test has devices and servers that hang. */
void set_longest_wait(int);

/*
 * Has somebody waited for longer since this was last asked? Then the limit is the usual one again.
 */
bool somebody_waited();

#else

inline void start_wait_watch() {}
inline void set_longest_wait(int) {}
inline bool somebody_waited()
{
    return false;
}

#endif
