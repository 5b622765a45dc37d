/* Making, printing and storing unique identifiers. New ones are random (version 4). */
#pragma once

#include "abi/types.h"
#include "abi/uuid.h"

struct lwp;

extern "C" {
int uuidgen(uuid *, int count); /* 0 */

int uuid_snprintf(char *, std::size_t size, const uuid *);
int uuid_printf(const uuid *); /* 0 */

/* As 16 bytes: on disks little-endian, on the wire big-endian. */
void uuid_enc_le(void *bytes, const uuid *);
void uuid_dec_le(const void *bytes, uuid *);
void uuid_enc_be(void *bytes, const uuid *);
void uuid_dec_be(const void *bytes, uuid *);
}
