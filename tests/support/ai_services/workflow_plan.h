#pragma once

#include <string>

/// How a model answers the canvas assistant that asks for a plan: it draws what it is told to draw, asks back
/// when it is asked for a style, and otherwise only talks. `order` is the user's message with the description
/// of the canvas behind it.
std::string plan_workflow(const std::string& order);
