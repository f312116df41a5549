#include "base/error.h"

#include <cerrno>
#include <iostream>
#include <new>

namespace {

std::string describe_code(const std::error_code& code)
{
    switch (code.value()) {
    case ENOSPC:
    case EDQUOT:
        return "磁盘空间不足";
    case EROFS:
        return "磁盘为只读，无法写入";
    case EIO:
        return "磁盘读写出错";
    case EACCES:
    case EPERM:
        return "没有访问权限";
    case ENOENT:
        return "文件或文件夹不存在";
    case EEXIST:
        return "同名文件已存在";
    case ENOTEMPTY:
        return "文件夹不为空";
    case ENOTDIR:
        return "路径中有一部分不是文件夹";
    case EISDIR:
        return "这是文件夹，不是文件";
    case ELOOP:
        return "路径中含有链接";
    case ENAMETOOLONG:
        return "名称过长";
    case EFBIG:
        return "文件过大";
    case EXDEV:
        return "不在同一磁盘上";
    case EBUSY:
    case ETXTBSY:
        return "文件正被其他程序使用";
    case EMFILE:
    case ENFILE:
        return "打开的文件过多";
    case ENOMEM:
        return "内存不足";
    case ESTALE:
    case ENODEV:
    case ENXIO:
    case EHOSTDOWN:
    case EHOSTUNREACH:
    case ENOTCONN:
        return "磁盘或网络文件夹已断开";
    case ETIMEDOUT:
        return "等待超时";
    case EADDRINUSE:
        return "端口已被占用";
    default:
        return "系统操作失败（错误 " + std::to_string(code.value()) + "）";
    }
}

}

InternalError::InternalError(std::error_code code)
    : texts_{describe_code(code)}
    , log_(code.message())
    , code_(code)
{
}

InternalError::InternalError(std::string message, const std::exception& cause)
    : texts_{std::move(message)}
{
    if (const auto* known = dynamic_cast<const InternalError*>(&cause)) {
        texts_.insert(texts_.end(), known->texts_.begin(), known->texts_.end());
        log_ = known->log_;
        code_ = known->code_;
    } else {
        texts_.push_back(describe_error(cause));
        if (texts_.back() != cause.what()) log_ = cause.what();
        if (const auto* system = dynamic_cast<const std::system_error*>(&cause)) code_ = system->code();
    }
}

std::string InternalError::full_text() const
{
    std::string text = texts_.front();
    for (std::size_t i = 1; i < texts_.size(); ++i) text += ": " + texts_[i];
    return text;
}

bool is_not_found_error(const std::exception& error)
{
    const auto* known = dynamic_cast<const InternalError*>(&error);
    return known && known->code() == std::errc::no_such_file_or_directory;
}

std::string describe_error(const std::exception& error)
{
    if (const auto* known = dynamic_cast<const InternalError*>(&error)) return known->full_text();
    if (const auto* system = dynamic_cast<const std::system_error*>(&error))
        return describe_code(system->code());
    return dynamic_cast<const std::bad_alloc*>(&error) ? "内存不足" : error.what();
}

std::string describe_for_log(const std::exception& error)
{
    const std::string text = describe_error(error);
    const auto* known = dynamic_cast<const InternalError*>(&error);
    const std::string log = known ? known->log_text() : error.what();
    return log.empty() || log == text ? text : text + " (" + log + ")";
}

ApiError bad_request_error(std::string message)
{
    return {400, std::move(message)};
}

ApiError make_not_found_error(std::string message)
{
    return {404, std::move(message)};
}

ApiError make_local_data_error(const std::exception& error)
{
    std::cerr << "本机数据操作失败: " + describe_for_log(error) + "\n";
    const auto* const failure = dynamic_cast<const InternalError*>(&error);
    if (failure && (failure->code() == std::errc::no_space_on_device || failure->code().value() == EDQUOT))
        return {500, "磁盘空间不足，本机数据无法保存，请清理磁盘后重试"};
    if (failure && failure->code() == std::errc::no_such_device)
        return {500, failure->full_text()}; // names the folder that is away
    return {500, "本机数据无法读取或保存，请检查数据文件及权限"};
}

ApiError shown_error(const std::exception& error)
{
    const std::string text = describe_error(error);
    if (const std::string log = describe_for_log(error); log != text) std::cerr << log + "\n";
    return {400, text};
}
