// The links of a balanced search tree and the two ways to keep it balanced. Nothing here knows keys or values.
#pragma once

#include <cstdint>

namespace zemtc {

/// A node, or the header of a tree. The header is the root's parent and the end of iteration; its own `parent`, `left`
/// and `right` name the root, the leftmost and the rightmost node.
struct tree_node_base {
    static constexpr std::int32_t red = 0;
    static constexpr std::int32_t black = 1;
    static constexpr std::int32_t rb_header_mark = 100;
    static constexpr std::int32_t avl_header_mark = 101;

    bool is_header() const noexcept { return colour >= rb_header_mark; }

    static tree_node_base* minimum_left(tree_node_base* node) noexcept {
        while (node->left != nullptr) {
            node = node->left;
        }
        return node;
    }

    static tree_node_base* maximum_right(tree_node_base* node) noexcept {
        while (node->right != nullptr) {
            node = node->right;
        }
        return node;
    }

    /// The next node in order; the header after the rightmost.
    static tree_node_base* increment(tree_node_base* node) noexcept {
        if (node->right != nullptr) {
            return minimum_left(node->right);
        }
        while (!node->parent->is_header() && node == node->parent->right) {
            node = node->parent;
        }
        return node->parent;
    }

    /// The previous node in order; the rightmost before the header. The leftmost node has none.
    static tree_node_base* decrement(tree_node_base* node) noexcept {
        if (node->is_header()) {
            return node->right;
        }
        if (node->left != nullptr) {
            return maximum_right(node->left);
        }
        while (node == node->parent->left) {
            node = node->parent;
        }
        return node->parent;
    }

    static void rotate_left(tree_node_base* node, tree_node_base*& root) noexcept;
    static void rotate_right(tree_node_base* node, tree_node_base*& root) noexcept;

    /// Takes `node` out of the tree; with two children, its successor takes its place and colour. Afterwards `node`
    /// describes the place that disappeared: `colour` is that place's, `parent` its parent, `right` the child that
    /// moved up into it, and `left` the successor if one was used. Returns whether the place was on its parent's right.
    static bool relink_for_erase(tree_node_base* node, tree_node_base*& root, tree_node_base*& leftmost,
                                 tree_node_base*& rightmost) noexcept;

    tree_node_base* parent = nullptr;
    tree_node_base* left = nullptr;
    tree_node_base* right = nullptr;
    /// Red or black; in an AVL tree the right subtree's height minus the left's; in the header its mark.
    std::int32_t colour = 0;
};

// A balancer restores the balance after a leaf was linked (`rebalance`), and unlinks a node, which the caller then
// frees (`rebalance_for_erase`).

struct rb_tree_balancier {
    static constexpr std::int32_t header_mark = tree_node_base::rb_header_mark;

    static void rebalance(tree_node_base* node, tree_node_base*& root) noexcept;
    static void rebalance_for_erase(tree_node_base* node, tree_node_base*& root, tree_node_base*& leftmost,
                                    tree_node_base*& rightmost) noexcept;
};

struct avl_tree_balancier {
    static constexpr std::int32_t header_mark = tree_node_base::avl_header_mark;

    /// Raises `wrong_enum_type` when it meets a corrupted balance.
    static void rebalance(tree_node_base* node, tree_node_base*& root);
    static void rebalance_for_erase(tree_node_base* node, tree_node_base*& root, tree_node_base*& leftmost,
                                    tree_node_base*& rightmost) noexcept;
};

}  // namespace zemtc
