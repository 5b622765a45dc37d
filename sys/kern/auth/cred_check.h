/* What the functions on credentials demand of their arguments. */
#pragma once

#include "kern/base/assert.h"

/* A credential that has an identity. */
#define CHECK_CRED(cred)                                                                           \
    do {                                                                                           \
        KASSERT_TEXT(cred, #cred " != NULL");                                                      \
        KASSERT_TEXT(cred != NOCRED, #cred " != NOCRED");                                          \
        KASSERT_TEXT(cred != FSCRED, #cred " != FSCRED");                                          \
    } while (0)

/* A credential that nobody else can see. */
#define CHECK_PRIVATE(cred)                                                                        \
    do {                                                                                           \
        CHECK_CRED(cred);                                                                          \
        KASSERT_TEXT(cred->cr_refcnt == 1, #cred "->cr_refcnt == 1");                              \
    } while (0)
