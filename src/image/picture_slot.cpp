#include "image/picture_slot.h"

#include <algorithm>
#include <semaphore>
#include <thread>

namespace {

std::counting_semaphore<>& free_slots()
{
    static std::counting_semaphore<> slots(std::max(1u, std::thread::hardware_concurrency()));
    return slots;
}

}

PictureSlot::PictureSlot()
{
    free_slots().acquire();
}

PictureSlot::~PictureSlot()
{
    free_slots().release();
}
