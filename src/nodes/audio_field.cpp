#include "nodes/audio_field.h"

http::FormField make_audio_field(const FormFilePart& sound)
{
    try {
        return make_file_field("file", sound);
    } catch (const InternalError&) {
        throw ApiError(400, "音频格式无效");
    }
}
