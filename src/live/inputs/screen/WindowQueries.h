#pragma once

#include "platform/linux/Xcb.h"

#include <ranges>
#include <xcb/xfixes.h>

// Puts the same question to many windows before it waits for the first answer. Windows that have
// gone answer null.
template <auto request, auto reply>
auto askAll(xcb_connection_t* connection, std::ranges::range auto&& windows)
{
    std::vector<decltype(request(connection, 0))> questions;
    for (const xcb_window_t window : windows) questions.push_back(request(connection, window));
    std::vector<XcbReply<std::remove_pointer_t<decltype(reply(connection, questions[0], nullptr))>>>
        answers;
    for (const auto& question : questions)
        answers.emplace_back(reply(connection, question, nullptr));
    return answers;
}

// The children of each, from bottom to top.
std::vector<std::vector<xcb_window_t>> childWindows(
    xcb_connection_t* connection, std::ranges::range auto&& parents)
{
    std::vector<std::vector<xcb_window_t>> families;
    for (const auto& tree : askAll<xcb_query_tree, xcb_query_tree_reply>(connection, parents)) {
        auto& children = families.emplace_back();
        if (!tree) continue;
        const auto* const first = xcb_query_tree_children(tree.get());
        children.assign(first, first + xcb_query_tree_children_length(tree.get()));
    }
    return families;
}

// Changes `region`, which is of `window`, by the shape of a window within it. `operation` subtracts
// or intersects. A part that has gone has an empty shape.
inline void combineWithPart(xcb_connection_t* connection, xcb_xfixes_region_t region,
    xcb_window_t window, xcb_window_t part, auto operation)
{
    const XcbReply<xcb_translate_coordinates_reply_t> place(xcb_translate_coordinates_reply(
        connection, xcb_translate_coordinates(connection, part, window, 0, 0), nullptr));
    const xcb_xfixes_region_t shape = xcb_generate_id(connection);
    if (place) {
        xcb_xfixes_create_region_from_window(connection, shape, part, XCB_SHAPE_SK_BOUNDING);
        xcb_xfixes_translate_region(connection, shape, place->dst_x, place->dst_y);
    } else {
        xcb_xfixes_create_region(connection, shape, 0, nullptr);
    }
    operation(connection, region, shape, region);
    xcb_xfixes_destroy_region(connection, shape);
}
