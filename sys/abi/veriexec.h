/*
 * The device "veriexec" loads, deletes and shows fingerprints of files. Requests and answers are
 * property lists: a dictionary for a file, with the keys below, or an array of them.
 */
#pragma once

#include "abi/plistref.h"

enum : unsigned long {
    VERIEXEC_LOAD = 0x80085801,
    VERIEXEC_TABLESIZE = 0x80085802, /* does nothing */
    VERIEXEC_DELETE = 0x80085803,    /* with a directory's path: all on its file system */
    VERIEXEC_QUERY = 0xc0085804,
    VERIEXEC_DUMP = 0x40085805, /* all that were loaded with "keep-filename" */
    VERIEXEC_FLUSH = 0x20005806,
};

/* "entry-type": how the file may be used, and whether that has to be found out each time. */
enum : int {
    VERIEXEC_DIRECT = 0x1,   /* run, */
    VERIEXEC_INDIRECT = 0x2, /* run by an interpreter, or mapped */
    VERIEXEC_FILE = 0x4,     /* opened */
    VERIEXEC_UNTRUSTED = 0x10,
};

/* "status" */
enum : int {
    FINGERPRINT_NOTEVAL = 0,
    FINGERPRINT_VALID = 1,
    FINGERPRINT_NOMATCH = 2,
};

/*
 * Further keys: "file", the path; "fp-type", such as "SHA256"; "fp", the fingerprint. And for
 * loading only the booleans "keep-filename" and "eval-on-load".
 */
