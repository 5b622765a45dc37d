/* How strict the checks of fingerprints are. */
#pragma once

enum : int {
    VERIEXEC_IDS = 1,      /* what does not match is not used */
    VERIEXEC_IPS = 2,      /* what has no fingerprint is not run, what has one does not change */
    VERIEXEC_LOCKDOWN = 3, /* no file is opened without one, and none is made */
};

extern "C" {
extern int veriexec_strict; /* one of these, or 0; it only rises */
extern int veriexec_verbose;
extern bool veriexec_bypass; /* nothing has ever been loaded */

extern int veriexec_node, veriexec_count_node; /* the numbers of kern.veriexec.count */
}
