#include "library/failures.h"

#include <cerrno>

ApiError unreachable_library()
{
    return bad_request_error("无法访问共享资源库，请检查网络、目录和读写权限");
}

ApiError full_library()
{
    return bad_request_error("共享资源库所在磁盘已满，请联系管理它的人扩容");
}

ApiError damaged_resource()
{
    return bad_request_error("共享资源格式无效或文件已损坏");
}

ApiError missing_resource()
{
    return make_not_found_error("资源已不存在");
}

ApiError describe_library_failure(const InternalError& error)
{
    const bool is_full = error.code() == std::errc::no_space_on_device || error.code().value() == EDQUOT;
    return is_full ? full_library() : unreachable_library();
}
