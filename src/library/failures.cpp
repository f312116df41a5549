#include "library/failures.h"

ApiError unreachable_library()
{
    return bad_request_error("无法访问共享资源库，请检查网络、目录和读写权限");
}

ApiError damaged_resource()
{
    return bad_request_error("共享资源格式无效或文件已损坏");
}

ApiError missing_resource()
{
    return make_not_found_error("资源已不存在");
}

ApiError map_library_io_error(const InternalError& error)
{
    return is_not_found_error(error) ? missing_resource() : unreachable_library();
}
