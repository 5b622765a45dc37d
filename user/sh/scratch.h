/*
 * Memory for as long as a command runs: taken piece by piece, and given back all at once at the
 * end of a scope. What a scope keeps growing must not outlive it.
 */
#pragma once

#include <cstddef>
#include <string.h>

void *take_scratch(std::size_t size);
void keep_scratch(); /* for ever: all that has been taken */
char *scratch_text(const char *from, std::size_t length);

class scratch_scope
{
public:
    scratch_scope();
    ~scratch_scope();
    scratch_scope(const scratch_scope &) = delete;
    scratch_scope &operator=(const scratch_scope &) = delete;

private:
    struct chunk *top_;
    std::size_t used_;
};

template <class T>
class growing
{
public:
    void add(T item)
    {
        if (count_ == room_) {
            room_ = room_ ? 2 * room_ : 16;
            T *larger = static_cast<T *>(take_scratch(room_ * sizeof(T)));
            if (count_ != 0)
                memcpy(larger, items_, count_ * sizeof(T));
            items_ = larger;
        }
        items_[count_++] = item;
    }
    void shorten(std::size_t count) { count_ = count; }

    /* With a zero behind the last one, which is not counted. */
    T *terminated()
    {
        add(T{});
        count_--;
        return items_;
    }
    std::size_t count() const { return count_; }
    T &operator[](std::size_t i) { return items_[i]; }
    T *begin() { return items_; }
    T *end() { return items_ + count_; }

private:
    T *items_ = nullptr;
    std::size_t count_ = 0, room_ = 0;
};

inline void add_text(growing<char> &to, const char *text)
{
    while (*text)
        to.add(*text++);
}
