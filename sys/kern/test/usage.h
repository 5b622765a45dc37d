/*
 * What is in use: processes, pages, and the items of every pool. What a test has not given
 * back when it ends is lost for ever.
 */
#pragma once

struct pool;

class usage_count
{
public:
    void take(); /* what is only kept for later is given back first */

    /* Print what is more or less than in an earlier count. True when nothing is. */
    bool same_as(const usage_count &earlier) const { return compare(earlier, false); }
    /* The same for what may have been given back meanwhile. */
    bool no_more_than(const usage_count &earlier) const { return compare(earlier, true); }

private:
    bool compare(const usage_count &earlier, bool may_be_less) const;

    static constexpr unsigned MAXPOOLS = 300;

    unsigned processes_;
    unsigned pages_;
    unsigned pools_;
    struct {
        const pool *which;
        unsigned items;
    } out_[MAXPOOLS];
};
