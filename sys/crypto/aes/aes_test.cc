#include "crypto/aes/aes.h"

#include "crypto/aes/aes_bear.h"
#include "crypto/aes/keysched.h"
#include "kern/sysctl/sysctl.h"
#include "kern/test/ktest.h"
#include "lib/libkern/hex.h"
#include "lib/libkern/string.h"

KTEST(published_vectors)
{
    KCHECK_EQ(aes_keysched_selftest(), 0);
    KCHECK_EQ(aes_selftest(&aes_bear_impl), 0);
}
