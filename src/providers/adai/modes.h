#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

/// One of ADAI's fixed workflows: 1 makes a picture from text, 24 and 25 edit pictures, 32 enlarges one.
struct AdaiMode {
    std::uint32_t number;
    std::vector<std::string> busi_tree_codes; // name the workflow and its settings to the provider
};

/// The workflow that the model id names ("fun-24", "ad-edit-2.5-pro"); with "auto" or without an id the
/// prompt and the number of references decide. `resolution` is as the user chose it, perhaps empty. Throws
/// a refusal.
AdaiMode select_adai_mode(std::string_view model_id, std::size_t reference_count, std::string_view prompt,
    std::string_view aspect_ratio, std::string_view resolution);
