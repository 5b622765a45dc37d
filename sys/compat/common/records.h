/*
 * How the records of older programs differ from today's.
 *
 * Each old record has a table that says where its fields come from. One function writes any of them
 * by its table, and one reads any. What no field covers stays as it is: cleared before.
 */
#pragma once

#include "abi/errno.h"
#include "abi/if.h"
#include "abi/old_records.h"
#include "abi/resource.h"
#include "abi/rndio.h"
#include "abi/route.h"
#include "abi/signal.h"
#include "abi/stat.h"
#include "abi/statvfs.h"
#include "abi/swap.h"
#include "abi/timex.h"
#include "machine/copy.h"
#include <span>

/* The kind decides how a value changes on its way. Apart from CAPPED, a number too large for the
   old field simply loses its upper bytes, and the cap is INT32_MAX whatever the size of the field. */
enum class old_field : std::uint8_t {
    SIGNED, /* numbers: the old ones are the lower part */
    UNSIGNED,
    CAPPED,       /* a signed one, whose largest value stands for all that are as large or larger */
    MICROSECONDS, /* of today's nanoseconds */
    BYTES,        /* the same ones: texts, and rows of numbers that have not changed */
};

/* Offsets count from the start of each record. They are 16 bits wide, and a constant that does not
   fit is refused by the compiler, as the tables use braces. For BYTES only old_size counts, in
   both directions. */
struct old_field_rule {
    old_field kind;
    std::uint16_t old_at, old_size, now_at, now_size;
};

using old_field_rules = std::span<const old_field_rule>;

/* Both records may begin at the same address. */
void write_old_record(old_field_rules, const void *now, void *old);
/* Unlike in write_old_record, the two records must not overlap here: bytes go through memcpy, and
   a wider field of today could cover old ones not yet read. */
void read_old_record(old_field_rules, const void *old, void *now);

/* Has no general definition, so converting a type without a table does not compile. Each
   specialization names today's type as now and gives the rules; its alias old is there for the
   macros. */
template <class Old>
struct old_record;

template <class Old>
using record_of_today = typename old_record<Old>::now;

/* The caller has to name Old, which cannot be deduced from today's type: stat, for one, has two
   old forms. The result starts cleared, so fields without a rule reach the program as zeroes. */
template <class Old>
Old to_old(const record_of_today<Old> &now)
{
    Old result = {};
    write_old_record(old_record<Old>::rules, &now, &result);
    return result;
}

/* Fields of today that the old record did not have come out as zero. */
template <class Old>
record_of_today<Old> from_old(const Old &old)
{
    record_of_today<Old> result = {};
    read_old_record(old_record<Old>::rules, &old, &result);
    return result;
}

/* From and to an old program's memory. */
template <class Old>
int copyin_old(user_ptr<const Old> from, record_of_today<Old> *to)
{
    /* The program's record goes to a local copy first, so after a fault the caller's record is
       unchanged. */
    Old old;
    if (int error = copyin(from, &old))
        return error;
    *to = from_old(old);
    return 0;
}

/* Old is deduced from the destination here, so the type of the user pointer alone selects the
   table. */
template <class Old>
int copyout_old(const record_of_today<Old> &now, user_ptr<Old> to)
{
    return copyout(to_old<Old>(now), to);
}

/* The same where the program may have left the record out. */
template <class Old>
int copyout_if_wanted(const record_of_today<Old> &now, user_ptr<Old> to)
{
    /* A null destination counts as success, and nothing is written. */
    return to ? copyout_old(now, to) : 0;
}

/* An argument that an old program may leave out, as today's record or null. */
template <class Old>
class old_argument
{
public:
    /* Copies at once, but a constructor cannot return the error, so the caller must ask error()
       before it uses the record. */
    explicit old_argument(user_ptr<const Old> from) : given_(bool(from))
    {
        if (given_)
            error_ = copyin_old(from, &record_);
    }
    /* The pointer handed out leads into the object itself, so a copy would have another address
       than the one a call was given. */
    old_argument(const old_argument &) = delete;
    old_argument &operator=(const old_argument &) = delete;

    /* Also zero when the argument was left out, which is no error. */
    int error() const { return error_; } /* of copying it in */
    /* The pointer is good only while this object lives. After a failed copy it is still not null
       and leads to a cleared record, so it does not show the failure. */
    operator record_of_today<Old> *() { return given_ ? &record_ : nullptr; }

private:
    bool given_;
    int error_ = 0;
    record_of_today<Old> record_ = {};
};

/* For today's calls that have the time limit fetched: they say how long their own record is. */
int copyin_timespec50(user_ptr<const void>, void *to, std::size_t);
/* Here the size is that of today's record at the source, while the program receives the shorter or
   equal count of bytes that a timespec50 has. */
int copyout_timespec50(const void *from, user_ptr<void>, std::size_t);

/* Works only where old and now are names of types, as in the specializations below. Sizes are
   taken from an expression through declval, so that a nested name such as sa_mask.bits[0] can be
   given as well. */
#define OLD_FIELD(kind, old_name, now_name)                                                        \
    {old_field::kind, offsetof(old, old_name), sizeof(std::declval<old>().old_name),               \
     offsetof(now, now_name), sizeof(std::declval<now>().now_name)}
#define SAME_FIELD(kind, name)    OLD_FIELD(kind, name, name)
/* Makes two rules. The fraction has the same name on both sides and is not scaled, so it must have
   the same unit in both records. */
#define SAME_TIME(name, fraction) SAME_FIELD(SIGNED, name.tv_sec), SAME_FIELD(SIGNED, name.fraction)

/* The seconds are SIGNED and not CAPPED: negative times survive, but a time too large for the old
   field keeps only its lower bytes. */
template <>
struct old_record<timeval50> {
    using old = timeval50;
    using now = timeval;
    static constexpr old_field_rule rules[] = {
        SAME_FIELD(SIGNED, tv_sec),
        SAME_FIELD(SIGNED, tv_usec),
    };
};

/* copyin_timespec50 and copyout_timespec50 go by this table. */
template <>
struct old_record<timespec50> {
    using old = timespec50;
    using now = timespec;
    static constexpr old_field_rule rules[] = {
        SAME_FIELD(SIGNED, tv_sec),
        SAME_FIELD(SIGNED, tv_nsec),
    };
};

template <>
struct old_record<itimerval50> {
    using old = itimerval50;
    using now = itimerval;
    static constexpr old_field_rule rules[] = {
        SAME_TIME(it_interval, tv_usec),
        SAME_TIME(it_value, tv_usec),
    };
};

template <>
struct old_record<itimerspec50> {
    using old = itimerspec50;
    using now = itimerspec;
    static constexpr old_field_rule rules[] = {
        SAME_TIME(it_interval, tv_nsec),
        SAME_TIME(it_value, tv_nsec),
    };
};

template <>
struct old_record<ntptimeval50> {
    using old = ntptimeval50;
    using now = ntptimeval;
    static constexpr old_field_rule rules[] = {
        SAME_TIME(time, tv_nsec), SAME_FIELD(SIGNED, maxerror),   SAME_FIELD(SIGNED, esterror),
        SAME_FIELD(SIGNED, tai),  SAME_FIELD(SIGNED, time_state),
    };
};

template <>
struct old_record<rusage50> {
    using old = rusage50;
    using now = rusage;
    /* The counters are copied as one run that starts at ru_maxrss, so today's must follow it in
       the same order and with the same sizes as in ru_counts. */
    static constexpr old_field_rule rules[] = {
        SAME_TIME(ru_utime, tv_usec),
        SAME_TIME(ru_stime, tv_usec),
        {old_field::BYTES, offsetof(old, ru_counts), sizeof(old::ru_counts),
         offsetof(now, ru_maxrss), sizeof(old::ru_counts)},
    };
};

template <>
struct old_record<stat50> {
    using old = stat50;
    using now = stat;
    /* When an old field is no wider than today's, SIGNED and UNSIGNED write the same bytes. The
       difference matters where a value gets wider, as a sign is then spread or not. */
    static constexpr old_field_rule rules[] = {
        SAME_FIELD(UNSIGNED, st_dev),    SAME_FIELD(UNSIGNED, st_mode),
        SAME_FIELD(UNSIGNED, st_ino),    SAME_FIELD(UNSIGNED, st_nlink),
        SAME_FIELD(UNSIGNED, st_uid),    SAME_FIELD(UNSIGNED, st_gid),
        SAME_FIELD(UNSIGNED, st_rdev),   SAME_TIME(st_atim, tv_nsec),
        SAME_TIME(st_mtim, tv_nsec),     SAME_TIME(st_ctim, tv_nsec),
        SAME_TIME(st_birthtim, tv_nsec), SAME_FIELD(SIGNED, st_size),
        SAME_FIELD(SIGNED, st_blocks),   SAME_FIELD(SIGNED, st_blksize),
        SAME_FIELD(UNSIGNED, st_flags),  SAME_FIELD(UNSIGNED, st_gen),
    };
};

template <>
struct old_record<stat43> {
    using old = stat43;
    using now = stat;
    /* Unlike in stat50 the seconds are capped: for a 32-bit field, 0x80000000 is told as
       0x7fffffff and not as a negative time. */
    static constexpr old_field_rule rules[] = {
        SAME_FIELD(UNSIGNED, st_dev),       SAME_FIELD(UNSIGNED, st_ino),
        SAME_FIELD(UNSIGNED, st_mode),      SAME_FIELD(UNSIGNED, st_nlink),
        SAME_FIELD(UNSIGNED, st_uid),       SAME_FIELD(UNSIGNED, st_gid),
        SAME_FIELD(UNSIGNED, st_rdev),      SAME_FIELD(SIGNED, st_size),
        SAME_FIELD(CAPPED, st_atim.tv_sec), SAME_FIELD(SIGNED, st_atim.tv_nsec),
        SAME_FIELD(CAPPED, st_mtim.tv_sec), SAME_FIELD(SIGNED, st_mtim.tv_nsec),
        SAME_FIELD(CAPPED, st_ctim.tv_sec), SAME_FIELD(SIGNED, st_ctim.tv_nsec),
        SAME_FIELD(SIGNED, st_blksize),     SAME_FIELD(SIGNED, st_blocks),
        SAME_FIELD(UNSIGNED, st_flags),     SAME_FIELD(UNSIGNED, st_gen),
    };
};

template <>
struct old_record<rlimit43> {
    using old = rlimit43;
    using now = rlimit;
    /* The cap works both ways: INT64_MAX is told as 0x7fffffff, and that value, when set by an old
       program, becomes INT64_MAX again. A limit of exactly 0x7fffffff cannot be expressed. */
    static constexpr old_field_rule rules[] = {
        SAME_FIELD(CAPPED, rlim_cur),
        SAME_FIELD(CAPPED, rlim_max),
    };
};

template <>
struct old_record<sigvec43> { /* but for SV_INTERRUPT */
    using old = sigvec43;
    using now = struct sigaction;
    /* Only the first word of the signal mask has an old counterpart. The other words are zero when
       read from an old record and are dropped when one is written. */
    static constexpr old_field_rule rules[] = {
        OLD_FIELD(UNSIGNED, sv_handler, sa_handler),
        OLD_FIELD(UNSIGNED, sv_mask, sa_mask.bits[0]),
        OLD_FIELD(SIGNED, sv_flags, sa_flags),
    };
};

template <>
struct old_record<statvfs90> {
    using old = statvfs90;
    using now = statvfs;
    /* The numbers begin both records and must keep the same layout. The texts are copied in the
       old size, so today's must be at least as long. */
    static constexpr old_field_rule rules[] = {
        {old_field::BYTES, 0, sizeof(old::f_numbers), 0, sizeof(old::f_numbers)},
        SAME_FIELD(BYTES, f_fstypename),
        SAME_FIELD(BYTES, f_mntonname),
        SAME_FIELD(BYTES, f_mntfromname),
    };
};

template <>
struct old_record<swapent50> {
    using old = swapent50;
    using now = swapent;
    /* Only the device is converted as a number. What follows goes as one run from se_flags on, so
       today's fields there must match se_numbers byte for byte. */
    static constexpr old_field_rule rules[] = {
        SAME_FIELD(UNSIGNED, se_dev),
        {old_field::BYTES, offsetof(old, se_numbers), sizeof(old::se_numbers),
         offsetof(now, se_flags), sizeof(old::se_numbers)},
        SAME_FIELD(BYTES, se_path),
    };
};

template <>
struct old_record<if_data50> {
    using old = if_data50;
    using now = if_data;
    /* The fraction changes its unit as well as its name: 250000999 nanoseconds become 250000
       microseconds. */
    static constexpr old_field_rule rules[] = {
        {old_field::BYTES, 0, sizeof(old::ifi_numbers), 0, sizeof(old::ifi_numbers)},
        SAME_FIELD(SIGNED, ifi_lastchange.tv_sec),
        OLD_FIELD(MICROSECONDS, ifi_lastchange.tv_usec, ifi_lastchange.tv_nsec),
    };
};

template <>
struct old_record<rnd_user_source50> {
    using old = rnd_user_source50;
    using now = rnd_user_source;
    /* The numbers are one run that begins at total, so new fields of today may only come after it. */
    static constexpr old_field_rule rules[] = {
        SAME_FIELD(BYTES, name),
        {old_field::BYTES, offsetof(old, numbers), sizeof(old::numbers), offsetof(now, total),
         sizeof(old::numbers)},
    };
};

template <>
struct old_record<rt_msghdr50> {
    using old = rt_msghdr50;
    using now = rt_msghdr;
    /* All that stands before rtm_rmx is copied as it is, so today's header must have the same
       offsets up to there. The metrics go one by one, because each may differ in size or place. */
    static constexpr old_field_rule rules[] = {
        {old_field::BYTES, 0, offsetof(old, rtm_rmx), 0, offsetof(old, rtm_rmx)},
        SAME_FIELD(UNSIGNED, rtm_rmx.rmx_locks),
        SAME_FIELD(UNSIGNED, rtm_rmx.rmx_mtu),
        SAME_FIELD(UNSIGNED, rtm_rmx.rmx_hopcount),
        SAME_FIELD(UNSIGNED, rtm_rmx.rmx_expire),
        SAME_FIELD(UNSIGNED, rtm_rmx.rmx_recvpipe),
        SAME_FIELD(UNSIGNED, rtm_rmx.rmx_sendpipe),
        SAME_FIELD(UNSIGNED, rtm_rmx.rmx_ssthresh),
        SAME_FIELD(UNSIGNED, rtm_rmx.rmx_rtt),
        SAME_FIELD(UNSIGNED, rtm_rmx.rmx_rttvar),
        SAME_FIELD(UNSIGNED, rtm_rmx.rmx_pksent),
    };
};

#undef SAME_TIME
#undef SAME_FIELD
#undef OLD_FIELD
