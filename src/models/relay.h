#pragma once

#include <string>
#include <vector>

/// A relay whose keys can be added many at once.
struct RelayProvider {
    // Addresses without a path. New connections use the second one.
    std::string main_endpoint;
    std::string regional_endpoint;
    std::string key_prefix; // of every key
    std::string token_prefix; // of tokens that manage an account and call no model
    std::vector<std::string> reserved_key_words; // behind the prefix of keys that do so
};

/// The provider "suxi", as models/relay.json tells it to the program and the page.
const RelayProvider& relay_provider();
