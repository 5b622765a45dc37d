/*
 * Intrusive lists. An element carries its link, so inserting and removing need no
 * memory and no search, and an element can be on as many lists as it has links.
 *
 *     struct lease_slot { list_link<lease_slot> ls_link; };
 *     list<lease_slot, &lease_slot::ls_link> free;
 *
 * `list` is a head of one word, for removal anywhere and order that does not matter;
 * `tailq` also knows its end and can be walked backwards; `simpleq` has links of one
 * word, for queues that are only taken from the front.
 *
 * Every insertion and removal checks its neighbours' links and panics when they do
 * not point back: a list that was damaged is never followed.
 */
#pragma once

#include "kern/base/assert.h"
#include "lib/libkern/member.h"
#include <cstdint>
#include <source_location>
#include <type_traits>

#define LIST_CHECK(good, format, ...)                                                              \
    do {                                                                                           \
        if (!(good))                                                                               \
            panic(format " %s:%d", __VA_ARGS__, where.file_name(), int(where.line()));             \
    } while (0)

template <class T>
struct list_link {
    T *next;
    T **prev; /* the word that points to this element */
};

template <class T>
struct tailq_link {
    T *next;
    T **prev;
};

template <class T>
struct simpleq_link {
    T *next;
};

/*
 * An element's link. `Link` is a member; or, where a list is declared before the record of its
 * elements, a constant for which that record comes with a function link_by().
 */
template <auto Link, class T>
constexpr auto &link_of(T *element)
{
    if constexpr (std::is_member_pointer_v<decltype(Link)>)
        return element->*Link;
    else
        return link_by(element, Link);
}

/* Walks by a link that the element carries; the next element is read before the body runs. */
template <class T, auto Link>
struct list_iterator {
    T *at;
    T *after;

    explicit constexpr list_iterator(T *element)
        : at(element), after(element ? link_of<Link>(element).next : nullptr)
    {
    }
    T &operator*() const { return *at; }
    list_iterator &operator++() { return *this = list_iterator(after); }
    bool operator!=(const list_iterator &other) const { return at != other.at; }
};

template <class T, auto Link>
class list
{
    using here = std::source_location;

public:
    bool empty() const { return first_ == nullptr; }
    T *first() const { return first_; }
    static T *next(const T *element) { return link_of<Link>(element).next; }

    void push_front(T *element, here where = here::current())
    {
        LIST_CHECK(!first_ || link_of<Link>(first_).prev == &first_, "LIST_INSERT_HEAD %p",
                   (void *)this);
        auto &link = link_of<Link>(element);
        link.next = first_;
        link.prev = &first_;
        if (first_)
            link_of<Link>(first_).prev = &link.next;
        first_ = element;
    }

    static void insert_after(T *before, T *element, here where = here::current())
    {
        auto &link = link_of<Link>(element);
        auto &left = link_of<Link>(before);
        LIST_CHECK(!left.next || link_of<Link>(left.next).prev == &left.next, "LIST_* forw %p",
                   (void *)before);
        link.next = left.next;
        link.prev = &left.next;
        if (left.next)
            link_of<Link>(left.next).prev = &link.next;
        left.next = element;
    }

    static void insert_before(T *after, T *element, here where = here::current())
    {
        auto &link = link_of<Link>(element);
        auto &right = link_of<Link>(after);
        LIST_CHECK(*right.prev == after, "LIST_* back %p", (void *)after);
        link.next = after;
        link.prev = right.prev;
        *right.prev = element;
        right.prev = &link.next;
    }

    /* Needs no head: an element knows the word that points to it. */
    static void remove(T *element, here where = here::current())
    {
        auto &link = link_of<Link>(element);
        LIST_CHECK(!link.next || link_of<Link>(link.next).prev == &link.next, "LIST_* forw %p",
                   (void *)element);
        LIST_CHECK(*link.prev == element, "LIST_* back %p", (void *)element);
        if (link.next)
            link_of<Link>(link.next).prev = link.prev;
        *link.prev = link.next;
        link.next = reinterpret_cast<T *>(1);
        link.prev = reinterpret_cast<T **>(1);
    }

    T *pop_front(here where = here::current())
    {
        T *element = first_;
        if (element)
            remove(element, where);
        return element;
    }

    auto begin() const { return list_iterator<T, Link>(first_); }
    auto end() const { return list_iterator<T, Link>(nullptr); }

private:
    T *first_ = nullptr;
};

template <class T, auto Link>
class tailq
{
    using here = std::source_location;

public:
    constexpr tailq() : first_(nullptr), last_(&first_) {}
    tailq(const tailq &) = delete;
    tailq &operator=(const tailq &) = delete;

    /* For a head in memory that no constructor ran on. */
    void init()
    {
        first_ = nullptr;
        last_ = &first_;
    }

    bool empty() const { return first_ == nullptr; }
    T *first() const { return first_; }
    static T *next(const T *element) { return (element->*Link).next; }
    T *last() const { return first_ ? from_next_word(last_) : nullptr; }
    T *prev(const T *element) const
    {
        T **word = (element->*Link).prev;
        return word == &first_ ? nullptr : from_next_word(word);
    }

    void push_front(T *element, here where = here::current())
    {
        LIST_CHECK(!first_ || (first_->*Link).prev == &first_, "TAILQ_INSERT_HEAD %p",
                   (void *)this);
        auto &link = element->*Link;
        link.next = first_;
        link.prev = &first_;
        if (first_)
            (first_->*Link).prev = &link.next;
        else
            last_ = &link.next;
        first_ = element;
    }

    void push_back(T *element, here where = here::current())
    {
        LIST_CHECK(*last_ == nullptr, "TAILQ_INSERT_TAIL %p", (void *)this);
        auto &link = element->*Link;
        link.next = nullptr;
        link.prev = last_;
        *last_ = element;
        last_ = &link.next;
    }

    void insert_after(T *before, T *element, here where = here::current())
    {
        auto &link = element->*Link;
        auto &left = before->*Link;
        LIST_CHECK(!left.next || (left.next->*Link).prev == &left.next, "TAILQ_* forw %p",
                   (void *)before);
        link.next = left.next;
        link.prev = &left.next;
        if (left.next)
            (left.next->*Link).prev = &link.next;
        else
            last_ = &link.next;
        left.next = element;
    }

    void insert_before(T *after, T *element, here where = here::current())
    {
        auto &link = element->*Link;
        auto &right = after->*Link;
        LIST_CHECK(*right.prev == after, "TAILQ_* back %p", (void *)after);
        link.next = after;
        link.prev = right.prev;
        *right.prev = element;
        right.prev = &link.next;
    }

    void remove(T *element, here where = here::current())
    {
        auto &link = element->*Link;
        LIST_CHECK(link.next || last_ == &link.next, "TAILQ_PREREMOVE head %p elm %p", (void *)this,
                   (void *)element);
        LIST_CHECK(!link.next || (link.next->*Link).prev == &link.next, "TAILQ_* forw %p",
                   (void *)element);
        LIST_CHECK(*link.prev == element, "TAILQ_* back %p", (void *)element);
        if (link.next)
            (link.next->*Link).prev = link.prev;
        else
            last_ = link.prev;
        *link.prev = link.next;
        link.next = reinterpret_cast<T *>(1);
        link.prev = reinterpret_cast<T **>(1);
    }

    T *pop_front(here where = here::current())
    {
        T *element = first_;
        if (element)
            remove(element, where);
        return element;
    }

    /* Append the other queue's elements and leave it empty. */
    void splice_back(tailq &other)
    {
        if (other.empty())
            return;
        *last_ = other.first_;
        (other.first_->*Link).prev = last_;
        last_ = other.last_;
        other.init();
    }

    auto begin() const { return list_iterator<T, Link>(first_); }
    auto end() const { return list_iterator<T, Link>(nullptr); }

private:
    /* `next` is the first word of a link, so the word's address is the link's. */
    static T *from_next_word(T **word) { return record_of<T, Link>(word); }

    T *first_;
    T **last_; /* the null word at the end */
};

template <class T, auto Link>
class simpleq
{
public:
    constexpr simpleq() : first_(nullptr), last_(&first_) {}
    simpleq(const simpleq &) = delete;
    simpleq &operator=(const simpleq &) = delete;

    void init()
    {
        first_ = nullptr;
        last_ = &first_;
    }

    bool empty() const { return first_ == nullptr; }
    T *first() const { return first_; }

    void push_back(T *element)
    {
        (element->*Link).next = nullptr;
        *last_ = element;
        last_ = &(element->*Link).next;
    }

    T *pop_front()
    {
        T *element = first_;
        if (element && !(first_ = (element->*Link).next))
            last_ = &first_;
        return element;
    }

    auto begin() const { return list_iterator<T, Link>(first_); }
    auto end() const { return list_iterator<T, Link>(nullptr); }

private:
    T *first_;
    T **last_;
};
