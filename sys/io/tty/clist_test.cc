/*
 * Puts a queue of 37 places through 20000 random operations and does the same to a plain array,
 * then compares the two. After each step the queue is walked from the front and from a random
 * place near the end, so a wrong wrap of the ring shows up at once. Entries of the array keep
 * TTY_QUOTE, so lost or misplaced quotes are noticed, too.
 */
#include "io/tty/clist.h"
#include "kern/test/ktest.h"
#include "lib/libkern/minmax.h"

/* Random operations, beside an array that does the same. */
KTEST(queue_is_like_an_array)
{
    constexpr int SIZE = 37;
    clist q, other;
    int model[SIZE] = {};
    int count = 0;

    clalloc(&q, SIZE, 1);
    clalloc(&other, SIZE, 1);
    for (int step = 0; step < 20000; step++) {
        // Five more than the ring holds: n runs from 0 to 41, so requests larger than the queue
        // occur as well.
        std::uint8_t bytes[SIZE + 5];
        const int n = ktest_random() % (SIZE + 5);
        int c;

        switch (ktest_random() % 8) {
        case 0:
        case 1:
            c = ktest_random() % 0x200;
            KCHECK_EQ(putc(c, &q), count < SIZE ? 0 : -1);
            if (count < SIZE)
                model[count++] = c;
            break;
        case 2:
            for (std::uint8_t &byte : bytes)
                byte = ktest_random();
            // With 30 held and n = 10, seven fit and 3 is the expected result.
            KCHECK_EQ(b_to_q(bytes, n, &q), max(0, n - (SIZE - count)));
            for (int i = 0; i < n && count < SIZE; i++)
                model[count++] = bytes[i];
            break;
        case 3:
            KCHECK_EQ(getc(&q), count > 0 ? model[0] : -1);
            count = max(count - 1, 0);
            for (int i = 0; i < count; i++)
                model[i] = model[i + 1];
            break;
        case 4:
            KCHECK_EQ(unputc(&q), count > 0 ? model[--count] : -1);
            break;
        case 5: {
            const int taken = min(n, count);
            KCHECK_EQ(q_to_b(&q, bytes, n), taken);
            for (int i = 0; i < taken; i++)
                KCHECK_EQ(bytes[i], model[i] & 0xff);
            count -= taken;
            for (int i = 0; i < count; i++)
                model[i] = model[i + taken];
            break;
        }
        case 6: {
            const int dropped = min(n, count);
            ndflush(&q, dropped);
            count -= dropped;
            for (int i = 0; i < count; i++)
                model[i] = model[i + dropped];
            break;
        }
        case 7:
            // The other queue is empty here and of the same size, so nothing is lost on the way
            // there and back and the array stays as it is.
            catq(&q, &other);
            KCHECK_EQ(q.c_count, 0);
            catq(&other, &q);
            break;
        }

        KREQUIRE(q.c_count == count && (count == 0) == (q.c_first == nullptr));
        int i = 0;
        for (std::uint8_t *p = firstc(&q, &c); p; p = nextc(&q, p, &c))
            KREQUIRE(i < count && c == model[i++]);
        KREQUIRE(i == count);

        // The searched character may come from a stale place of the array, beyond count, so the
        // search for one that is absent is tried as well.
        const int last = ktest_random() % (count + 1), searched = model[ktest_random() % SIZE];
        i = count - last;
        for (std::uint8_t *p = lastc(&q, last, &c); p; p = nextc(&q, p, &c))
            KREQUIRE(i < count && c == model[i++]);
        KREQUIRE(i == count);
        // Stops just behind the last match, or at the limit; then the expected count is the whole
        // of `last`.
        while (i > count - last && model[i - 1] != searched)
            i--;
        KREQUIRE(countc_behind(&q, searched, last) == count - i);
        KCHECK(count == 0 || (ndqb(&q, 0) > 0 && ndqb(&q, 0) <= count));
    }
    clfree(&q);
    clfree(&other);
}
