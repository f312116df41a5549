#pragma once

#include <string>
#include <vector>

/// How a model answers the canvas assistant that asks for a plan. It knows a few wishes: a picture, a change
/// of the attached picture, a storyboard with a film, a comparison, a detail, an order for what lies there, a
/// deletion. It asks back when it is asked for a style, and answers “演示错误” with something that is no
/// plan. `wishes` are the user's messages of this topic; the last one has the description of the canvas
/// behind it.
std::string plan_workflow(const std::vector<std::string>& wishes);
