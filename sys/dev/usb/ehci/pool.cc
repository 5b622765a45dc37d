/* Queue heads and transfer descriptors, in uncached memory that goes only with the controller. */
#include "dev/usb/ehci/ehci.h"
#include "lib/libkern/string.h"

static constexpr std::size_t CHUNK_SIZE = 2 * EHCI_PAGE_SIZE;

static ehci_soft_qh *&next_free(ehci_soft_qh *sqh)
{
    return sqh->next;
}
static ehci_soft_qtd *&next_free(ehci_soft_qtd *sqtd)
{
    return sqtd->nextqtd;
}

template <class Descriptor>
static void put(Descriptor *&pool, Descriptor *descriptor)
{
    next_free(descriptor) = pool;
    pool = descriptor;
}

/* With `sc_lock`. No descriptor may cross a page of the controller. */
template <class Descriptor>
static void carve(Descriptor *&pool, const usb_dma &chunk, std::size_t size)
{
    for (std::uint32_t page = 0; page < CHUNK_SIZE; page += EHCI_PAGE_SIZE)
        for (std::uint32_t at = page; at + size <= page + EHCI_PAGE_SIZE; at += size) {
            auto *descriptor = static_cast<Descriptor *>(chunk.address(at));
            descriptor->dma = chunk;
            descriptor->offs = at;
            descriptor->physaddr = std::uint32_t(usb_dmaaddr(&chunk, at));
            put(pool, descriptor);
        }
}

template <class Descriptor>
static Descriptor *get(ehci_softc *sc, Descriptor *&pool, std::size_t size)
{
    mutex_enter(&sc->sc_lock);
    while (!pool) {
        mutex_exit(&sc->sc_lock);
        usb_dma chunk;
        if (usb_allocmem(sc->sc_dmatag, CHUNK_SIZE, EHCI_PAGE_SIZE, USBMALLOC_COHERENT, &chunk))
            return nullptr;
        mutex_enter(&sc->sc_lock);
        carve(pool, chunk, size);
    }
    Descriptor *descriptor = pool;
    pool = next_free(descriptor);
    mutex_exit(&sc->sc_lock);
    next_free(descriptor) = nullptr;
    return descriptor;
}

ehci_soft_qh *ehci_alloc_sqh(ehci_softc *sc)
{
    ehci_soft_qh *sqh = get(sc, sc->sc_freeqhs, EHCI_SQH_SIZE);
    if (!sqh)
        return nullptr;
    memset(static_cast<void *>(&sqh->qh), 0, sizeof(sqh->qh));
    sqh->sqtd = nullptr;
    sqh->islot = -1;
    return sqh;
}

ehci_soft_qtd *ehci_alloc_sqtd(ehci_softc *sc)
{
    ehci_soft_qtd *sqtd = get(sc, sc->sc_freeqtds, EHCI_SQTD_SIZE);
    if (!sqtd)
        return nullptr;
    memset(static_cast<void *>(&sqtd->qtd), 0, sizeof(sqtd->qtd));
    sqtd->xfer = nullptr;
    sqtd->len = 0;
    return sqtd;
}

void ehci_free_sqh(ehci_softc *sc, ehci_soft_qh *sqh)
{
    KASSERT(mutex_owned(&sc->sc_lock));
    put(sc->sc_freeqhs, sqh);
}

void ehci_free_sqtd(ehci_softc *sc, ehci_soft_qtd *sqtd)
{
    KASSERT(mutex_owned(&sc->sc_lock));
    put(sc->sc_freeqtds, sqtd);
}

/* The first descriptor of each chunk stands for all of it. */
template <class Descriptor>
static void free_chunks(Descriptor *&pool)
{
    Descriptor *firsts = nullptr;
    while (Descriptor *descriptor = pool) {
        pool = next_free(descriptor);
        if (descriptor->offs == 0)
            put(firsts, descriptor);
    }
    while (Descriptor *first = firsts) {
        firsts = next_free(first);
        usb_dma chunk = first->dma;
        usb_freemem(&chunk);
    }
}

void ehci_free_pools(ehci_softc *sc)
{
    free_chunks(sc->sc_freeqhs);
    free_chunks(sc->sc_freeqtds);
}
