/* Access-control lists, as programs and the kernel exchange them. */
#pragma once

#include "abi/types.h"

inline constexpr unsigned ACL_MAX_ENTRIES = 254;
inline constexpr std::uint32_t ACL_UNDEFINED_ID = ~std::uint32_t{0};

enum : std::uint32_t {
    ACL_USER_OBJ = 0x1, /* the owner */
    ACL_USER = 0x2,
    ACL_GROUP_OBJ = 0x4,
    ACL_GROUP = 0x8,
    ACL_MASK = 0x10,  /* limits all but the owner and the others */
    ACL_OTHER = 0x20, /* POSIX.1e: whoever no other entry is for */
    ACL_EVERYONE = 0x40,
};

enum : std::uint32_t {
    ACL_EXECUTE = 0x1,
    ACL_WRITE = 0x2, /* POSIX.1e, like the next; from here on NFSv4 */
    ACL_READ = 0x4,
    ACL_READ_DATA = 0x8,
    ACL_WRITE_DATA = 0x10,
    ACL_APPEND_DATA = 0x20,
    ACL_READ_NAMED_ATTRS = 0x40,
    ACL_WRITE_NAMED_ATTRS = 0x80,
    ACL_DELETE_CHILD = 0x100,
    ACL_READ_ATTRIBUTES = 0x200,
    ACL_WRITE_ATTRIBUTES = 0x400,
    ACL_DELETE = 0x800,
    ACL_READ_ACL = 0x1000,
    ACL_WRITE_ACL = 0x2000,
    ACL_WRITE_OWNER = 0x4000,
    ACL_SYNCHRONIZE = 0x8000,
};

/* `ae_entry_type` and `ae_flags`, of NFSv4 lists only. */
enum : std::uint16_t {
    ACL_ENTRY_TYPE_ALLOW = 0x100,
    ACL_ENTRY_TYPE_DENY = 0x200,

    ACL_ENTRY_FILE_INHERIT = 0x1,
    ACL_ENTRY_DIRECTORY_INHERIT = 0x2,
    ACL_ENTRY_NO_PROPAGATE_INHERIT = 0x4,
    ACL_ENTRY_INHERIT_ONLY = 0x8, /* says nothing about this file itself */
    ACL_ENTRY_SUCCESSFUL_ACCESS = 0x10,
    ACL_ENTRY_FAILED_ACCESS = 0x20,
    ACL_ENTRY_INHERITED = 0x80,
};

struct acl_entry {
    std::uint32_t ae_tag;
    std::uint32_t ae_id;
    std::uint32_t ae_perm;
    std::uint16_t ae_entry_type;
    std::uint16_t ae_flags;
};

struct acl {
    std::uint32_t acl_maxcnt;
    std::uint32_t acl_cnt;
    std::uint32_t acl_spare[4];
    ::acl_entry acl_entry[ACL_MAX_ENTRIES];
};
static_assert(sizeof(acl) == 4088);
