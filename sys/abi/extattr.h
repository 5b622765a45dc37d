/* Extended attributes of files. */
#pragma once

enum : int {
    EXTATTR_NAMESPACE_USER = 1,
    EXTATTR_NAMESPACE_SYSTEM = 2,

    EXTATTR_LIST_LENPREFIX = 1, /* names behind their length, instead of before a 0 */

    XATTR_CREATE = 1,
    XATTR_REPLACE = 2,
};
