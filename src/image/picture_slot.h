#pragma once

/// Held while a large picture is decoded and worked on. There are as many slots as processors; whoever wants
/// one more waits, so that hundreds of requests at once do not fill the memory with pixels. Never take a
/// second one while holding one.
class PictureSlot {
public:
    PictureSlot();
    ~PictureSlot();
    PictureSlot(const PictureSlot&) = delete;
    PictureSlot& operator=(const PictureSlot&) = delete;
};
