#include "base/error.h"

#include <iostream>

InternalError::InternalError(std::string message, const std::exception& cause)
    : texts_{std::move(message)}
{
    if (const auto* known = dynamic_cast<const InternalError*>(&cause)) {
        texts_.insert(texts_.end(), known->texts_.begin(), known->texts_.end());
        code_ = known->code_;
    } else {
        texts_.emplace_back(cause.what());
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
    const auto* known = dynamic_cast<const InternalError*>(&error);
    return known ? known->full_text() : error.what();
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
    std::cerr << "本机数据操作失败: " + describe_error(error) + "\n";
    return {500, "本机数据无法读取或保存，请检查数据文件及权限"};
}

ApiError shown_error(const std::exception& error)
{
    return {400, describe_error(error)};
}
