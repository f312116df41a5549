#include "support/places.h"

namespace support {

std::string source_dir()
{
    return SOURCE_DIR;
}

std::string program_dir()
{
    return PROGRAM_DIR;
}

}
