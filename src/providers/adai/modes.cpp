#include "providers/adai/modes.h"

#include <algorithm>

#include "base/number.h"
#include "base/text.h"
#include "providers/call.h"

namespace {

enum Mode : std::uint32_t { text_to_image = 1, ad_edit = 24, banana_edit = 25, upscale = 32 };

/// What a code stands for. The codes of a workflow are sent in the order of the table.
enum class Sets { workflow, aspect_ratio, resolution, two_references, three_references };

struct Code {
    Mode mode;
    Sets sets;
    std::string_view value; // of the aspect ratio or the resolution; "" stands for all without a row
    std::string_view code;
};

constexpr Code codes[] = {
    {text_to_image, Sets::workflow, "", "d5ff8e4f-2929-4ed5-9848-ac4bf816a172"},
    {text_to_image, Sets::workflow, "", "fb754587-f94d-4646-b03d-1e2c39174546"},
    {text_to_image, Sets::workflow, "", "3e6085c0-0fdc-4c8b-91a7-04382cf15ffd"},
    {text_to_image, Sets::aspect_ratio, "3:2", "16811972-728d-456e-8754-92448e2ac4f6"},
    {text_to_image, Sets::aspect_ratio, "4:3", "8fddbb63-a485-4ee5-8f73-b823bf0e1fcf"},
    {text_to_image, Sets::aspect_ratio, "1:1", "dfa800e2-5614-4443-bcc5-2d66712de1cc"},
    {text_to_image, Sets::aspect_ratio, "2:3", "51cfa79f-aaa2-4687-81af-24a99baee1e3"},
    {text_to_image, Sets::aspect_ratio, "16:9", "385087ca-19d9-47f2-b148-868bdf595d3a"},
    {text_to_image, Sets::aspect_ratio, "9:16", "b730555a-26d2-4931-811d-68cc3db9bf90"},
    {text_to_image, Sets::aspect_ratio, "21:9", "ffac8d9b-040d-47e3-a70b-e574b829faa9"},
    {text_to_image, Sets::aspect_ratio, "", "c2789607-686f-4de1-95f6-755ae9b01c90"},
    {text_to_image, Sets::resolution, "2K", "e0db6013-2932-4645-9270-8c72f6626b2b"},

    {ad_edit, Sets::workflow, "", "1e55be7c-560c-4e11-9164-9b96a1f95f5d"},
    {ad_edit, Sets::workflow, "", "b47ed828-f325-4b76-990b-caa0f2a92f29"},
    {ad_edit, Sets::workflow, "", "ca7e8e0c-6c91-443c-a46d-53cebaad5546"},
    {ad_edit, Sets::resolution, "4K", "3318a306-6901-4852-834a-dc6127419146"},
    {ad_edit, Sets::resolution, "2K", "3f0e5cc6-c4ec-486d-bbc5-b7199f2fd9cc"},
    {ad_edit, Sets::resolution, "", "794c144e-2a58-4d25-9540-d47860b0b989"},
    {ad_edit, Sets::aspect_ratio, "3:2", "9b9940b2-0665-4bb6-84e7-271209eeaeff"},
    {ad_edit, Sets::aspect_ratio, "4:3", "526a4106-3517-4a88-99fe-20badee40a56"},
    {ad_edit, Sets::aspect_ratio, "1:1", "9d551ee3-eb82-411c-9b0b-1cbcf8720ad0"},
    {ad_edit, Sets::aspect_ratio, "16:9", "522c04d9-d21d-4725-b0e7-eb489d034186"},
    {ad_edit, Sets::aspect_ratio, "9:16", "cf6d0deb-873c-4a9b-863d-e37063eb39ee"},
    {ad_edit, Sets::two_references, "", "d67bd647-f4c9-4b65-b7fa-9ac393fac0b4"},
    {ad_edit, Sets::three_references, "", "9f056519-03af-4711-a49f-3c67e46c0e3f"},

    {banana_edit, Sets::workflow, "", "1e55be7c-560c-4e11-9164-9b96a1f95f5d"},
    {banana_edit, Sets::workflow, "", "b47ed828-f325-4b76-990b-caa0f2a92f29"},
    {banana_edit, Sets::workflow, "", "304bbfb8-5f5f-4470-8dad-788b74996541"},
    {banana_edit, Sets::workflow, "", "39359c33-fecb-4844-8d73-94c09bf5838d"},
    {banana_edit, Sets::workflow, "", "3684c0c3-d88f-4824-a61b-0c275cc8d594"},
    {banana_edit, Sets::aspect_ratio, "3:2", "e2616b73-d58d-424f-af98-45cb6fd9d292"},
    {banana_edit, Sets::aspect_ratio, "4:3", "27401882-1fd8-49ad-a8d7-cc1046fddd89"},
    {banana_edit, Sets::aspect_ratio, "1:1", "b384d3f8-315e-4609-8516-37b73a776cac"},
    {banana_edit, Sets::aspect_ratio, "16:9", "bdf9626e-d061-4574-bded-ed83967c734f"},
    {banana_edit, Sets::aspect_ratio, "9:16", "7d0f3d05-5c7a-4a26-9298-6b07807c2460"},
    {banana_edit, Sets::aspect_ratio, "", "5fec303f-90cd-4a96-8459-e35305903236"},
    {banana_edit, Sets::two_references, "", "cd67218f-d29e-495c-bf55-8a8c16e1cacf"},
    {banana_edit, Sets::three_references, "", "206a1c25-73a4-4364-bae6-89c29f083a0d"},

    {upscale, Sets::workflow, "", "2dbfe319-61a9-4030-bd7b-a2dd69d7bfa2"},
    {upscale, Sets::workflow, "", "0cb72f88-ae5c-45f6-938f-a65815a379ab"},
    {upscale, Sets::workflow, "", "401b73cf-d616-4086-8f44-f9e0a32a741f"},
    {upscale, Sets::workflow, "", "fd111dc8-dc4d-4919-8b55-6c14e6c8adfa"},
    {upscale, Sets::resolution, "4K", "8f7e6a8a-f80a-4ec6-99d4-ca671647c907"},
    {upscale, Sets::resolution, "2K", "a3ff2514-3d1f-4840-8cbe-1f25f6b2c7b9"},
    {upscale, Sets::resolution, "", "2bf69bd8-2106-457d-87bc-2c0c0cf25241"},
};

std::uint32_t choose_by_prompt(std::string_view prompt, std::size_t reference_count)
{
    if (reference_count == 0) return text_to_image;
    if (contains_any(prompt, {"放大", "高清"})) return upscale;
    if (contains_any(ascii_lower(prompt), {"banana", "香蕉"})) return banana_edit;
    if (contains_any(prompt, {"鸟瞰", "俯视", "仰视", "视角转换", "旋转角度", "转到正面", "正面视角"})) {
        throw upstream_rejected_error("复杂视角调整请在 ADAI 完整版操作");
    }
    return ad_edit;
}

std::uint32_t read_mode_number(std::string_view model_id)
{
    for (const std::string_view prefix : {"fun-", "fun_", "fun"}) {
        if (model_id.starts_with(prefix)) model_id.remove_prefix(prefix.size());
    }
    const auto number = parse_u32_text(model_id);
    if (!number) throw upstream_rejected_error("ADAI 模式无效");
    return *number;
}

std::vector<std::string> collect_codes(std::uint32_t mode, std::size_t reference_count,
    std::string_view aspect_ratio, std::string_view resolution)
{
    const auto applies = [&](const Code& row) {
        if (row.sets == Sets::workflow) return true;
        if (row.sets == Sets::two_references) return reference_count >= 2;
        if (row.sets == Sets::three_references) return reference_count == 3;
        const std::string_view value = row.sets == Sets::resolution ? resolution : aspect_ratio;
        if (!row.value.empty()) return row.value == value;
        return std::ranges::none_of(codes, [&](const Code& other) {
            return other.mode == mode && other.sets == row.sets && !other.value.empty()
                && other.value == value;
        });
    };
    std::vector<std::string> list{"ada"};
    for (const Code& row : codes) {
        if (row.mode == mode && applies(row)) list.emplace_back(row.code);
    }
    return list;
}

}

AdaiMode select_adai_mode(std::string_view model_id, std::size_t reference_count, std::string_view prompt,
    std::string_view aspect_ratio, std::string_view resolution)
{
    const std::string name = ascii_lower(trim(model_id));
    std::uint32_t number;
    if (name.empty() || name == "auto") {
        number = choose_by_prompt(prompt, reference_count);
    } else if (name == "adedit-2.5-pro" || name == "ad-edit-25-pro" || name == "ad-edit-2.5-pro"
        || name == "fun-24-pro") {
        number = ad_edit;
        if (resolution != "1K" && resolution != "4K") resolution = "2K"; // what this model makes by itself
    } else {
        number = read_mode_number(name);
    }
    if (number == ad_edit && reference_count == 0) {
        throw upstream_rejected_error("AD Edit 模型需要至少上传 1 张参考图");
    }
    if (number != text_to_image && number != ad_edit && number != banana_edit && number != upscale) {
        throw upstream_rejected_error("ADAI 支持 auto / ad-edit-2.5-pro / fun-1 / fun-24 / fun-25 / fun-32");
    }
    return {number, collect_codes(number, reference_count, aspect_ratio, resolution)};
}
