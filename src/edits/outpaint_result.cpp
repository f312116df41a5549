#include "edits/outpaint_result.h"

#include "base/error.h"
#include "retouch/outpaint_align.h"

OutpaintResult finish_outpainting(
    std::string_view source, std::string result, const Json& offsets, const Json& geometry)
{
    try {
        return {align_outpaint_result(source, result, offsets, geometry, false), ""};
    } catch (const InternalError&) {
        return {std::move(result),
            "扩图结果比例与提交画幅不一致，已保存上游原始结果；原图未回填，请勿重复提交。"};
    }
}
