#include "zemt/impl/tree_node.hpp"

#include <utility>

#include "zemt/stdexcept.hpp"

namespace zemtc {

namespace {

using node_pointer = tree_node_base*;

// Every case of rebalancing has a mirror image, so each is written once for a side that is a template argument. The
// value of a side is the balance of an AVL node that is higher there.
enum class side : std::int32_t { left = -1, right = 1 };

constexpr side opposite(side of) {
    return of == side::left ? side::right : side::left;
}

constexpr std::int32_t leaning(side to) {
    return static_cast<std::int32_t>(to);
}

template <side Side>
node_pointer& child(node_pointer node) noexcept {
    return Side == side::left ? node->left : node->right;
}

/// Makes whatever refers to `node` from above refer to `replacement`.
void replace_below_parent(node_pointer node, node_pointer replacement, node_pointer& root) noexcept {
    if (node == root) {
        root = replacement;
    } else if (node == node->parent->left) {
        node->parent->left = replacement;
    } else {
        node->parent->right = replacement;
    }
    if (replacement != nullptr) {
        replacement->parent = node->parent;
    }
}

/// Moves `node` down to the given side; its child on the other side takes its place.
template <side Down>
void rotate(node_pointer node, node_pointer& root) noexcept {
    node_pointer rising = child<opposite(Down)>(node);
    node_pointer inner = child<Down>(rising);
    child<opposite(Down)>(node) = inner;
    if (inner != nullptr) {
        inner->parent = node;
    }
    replace_below_parent(node, rising, root);
    child<Down>(rising) = node;
    node->parent = rising;
}

bool is_red(const tree_node_base* node) noexcept {
    return node != nullptr && node->colour == tree_node_base::red;
}

/// Resolves a red `node` under a red parent, which is on the given side of the grandparent. Returns the node at which
/// two reds may meet next.
template <side Side>
node_pointer separate_reds(node_pointer node, node_pointer& root) noexcept {
    node_pointer parent = node->parent;
    node_pointer grandparent = parent->parent;
    node_pointer uncle = child<opposite(Side)>(grandparent);
    grandparent->colour = tree_node_base::red;
    if (is_red(uncle)) {
        parent->colour = tree_node_base::black;
        uncle->colour = tree_node_base::black;
        return grandparent;
    }
    if (node == child<opposite(Side)>(parent)) {
        rotate<Side>(parent, root);
        std::swap(node, parent);
    }
    parent->colour = tree_node_base::black;
    rotate<opposite(Side)>(grandparent, root);
    return node;
}

/// Makes up for a black node that is missing on the given side of `parent`. False when the lack has only moved up to
/// `parent` itself.
template <side Side>
bool restore_black_height(node_pointer parent, node_pointer& root) noexcept {
    constexpr side far = opposite(Side);
    node_pointer sibling = child<far>(parent);
    if (is_red(sibling)) {
        sibling->colour = tree_node_base::black;
        parent->colour = tree_node_base::red;
        rotate<Side>(parent, root);
        sibling = child<far>(parent);
    }
    if (!is_red(sibling->left) && !is_red(sibling->right)) {
        sibling->colour = tree_node_base::red;
        return false;
    }
    if (!is_red(child<far>(sibling))) {
        child<Side>(sibling)->colour = tree_node_base::black;
        sibling->colour = tree_node_base::red;
        rotate<far>(sibling, root);
        sibling = child<far>(parent);
    }
    sibling->colour = parent->colour;
    parent->colour = tree_node_base::black;
    child<far>(sibling)->colour = tree_node_base::black;
    rotate<Side>(parent, root);
    return true;
}

/// Rotates an AVL node that has become two levels higher on the given side. Returns the node that took its place.
template <side High>
node_pointer level_out(node_pointer node, node_pointer& root) noexcept {
    constexpr side low = opposite(High);
    node_pointer son = child<High>(node);
    if (son->colour != leaning(low)) {
        rotate<low>(node, root);
        const bool was_balanced = son->colour == 0;
        node->colour = was_balanced ? leaning(High) : 0;
        son->colour = was_balanced ? leaning(low) : 0;
        return son;
    }
    node_pointer grandson = child<low>(son);
    rotate<High>(son, root);
    rotate<low>(node, root);
    node->colour = grandson->colour == leaning(High) ? leaning(low) : 0;
    son->colour = grandson->colour == leaning(low) ? leaning(High) : 0;
    grandson->colour = 0;
    return grandson;
}

void check_balance(const tree_node_base* node, const char* place) {
    if (node->colour < -1 || node->colour > 1) {
        tThrow(wrong_enum_type("zemt/impl/tree", __LINE__, node->colour, place));
    }
}

/// Takes note that the subtree on the given side of `parent` has grown. True when `parent`'s has grown with it.
template <side Side>
bool absorb_growth(node_pointer parent, node_pointer& root) {
    constexpr bool on_left = Side == side::left;
    check_balance(parent, on_left ? "left subtree check" : "right subtree check");
    if (parent->colour != leaning(Side)) {
        parent->colour += leaning(Side);
        return parent->colour != 0;
    }
    node_pointer son = child<Side>(parent);
    check_balance(son, on_left ? "left son" : "right son");
    if (son->colour == leaning(opposite(Side))) {
        check_balance(child<opposite(Side)>(son), on_left ? "right grandson" : "left grandson");
    }
    level_out<Side>(parent, root);
    return false;
}

/// Takes note that the subtree on the given side of `parent` has shrunk. Returns the node now at `parent`'s place.
template <side Side>
node_pointer absorb_shrinking(node_pointer parent, node_pointer& root) noexcept {
    if (parent->colour == leaning(opposite(Side))) {
        return level_out<opposite(Side)>(parent, root);
    }
    parent->colour -= leaning(Side);
    return parent;
}

}  // namespace

void tree_node_base::rotate_left(node_pointer node, node_pointer& root) noexcept {
    rotate<side::left>(node, root);
}

void tree_node_base::rotate_right(node_pointer node, node_pointer& root) noexcept {
    rotate<side::right>(node, root);
}

bool tree_node_base::relink_for_erase(node_pointer node, node_pointer& root, node_pointer& leftmost,
                                      node_pointer& rightmost) noexcept {
    if (node->left == nullptr || node->right == nullptr) {
        node_pointer only_child = node->left != nullptr ? node->left : node->right;
        const bool on_right = node == root || node == node->parent->right;
        replace_below_parent(node, only_child, root);
        if (node == leftmost) {
            leftmost = node->right == nullptr ? node->parent : minimum_left(only_child);
        }
        if (node == rightmost) {
            rightmost = node->left == nullptr ? node->parent : maximum_right(only_child);
        }
        node->left = nullptr;
        node->right = only_child;
        return on_right;
    }

    node_pointer successor = minimum_left(node->right);
    node_pointer moved_up = successor->right;
    const bool on_right = successor == node->right;
    node_pointer hole_parent = on_right ? successor : successor->parent;
    if (!on_right) {
        replace_below_parent(successor, moved_up, root);
        successor->right = node->right;
        successor->right->parent = successor;
    }
    successor->left = node->left;
    successor->left->parent = successor;
    replace_below_parent(node, successor, root);
    std::swap(node->colour, successor->colour);
    node->parent = hole_parent;
    node->left = successor;
    node->right = moved_up;
    return on_right;
}

void rb_tree_balancier::rebalance(node_pointer node, node_pointer& root) noexcept {
    node->colour = tree_node_base::red;
    while (node != root && is_red(node->parent)) {
        node = node->parent == node->parent->parent->left ? separate_reds<side::left>(node, root)
                                                          : separate_reds<side::right>(node, root);
    }
    root->colour = tree_node_base::black;
}

void rb_tree_balancier::rebalance_for_erase(node_pointer node, node_pointer& root, node_pointer& leftmost,
                                            node_pointer& rightmost) noexcept {
    tree_node_base::relink_for_erase(node, root, leftmost, rightmost);
    if (is_red(node)) {
        return;
    }
    node_pointer lacking = node->right;
    node_pointer parent = node->parent;
    while (lacking != root && !is_red(lacking)) {
        if (lacking == parent->left ? restore_black_height<side::left>(parent, root)
                                    : restore_black_height<side::right>(parent, root)) {
            break;
        }
        lacking = parent;
        parent = parent->parent;
    }
    if (lacking != nullptr) {
        lacking->colour = tree_node_base::black;
    }
}

void avl_tree_balancier::rebalance(node_pointer node, node_pointer& root) {
    node->colour = 0;
    for (bool has_grown = true; has_grown && node != root;) {
        node_pointer parent = node->parent;
        has_grown =
            node == parent->left ? absorb_growth<side::left>(parent, root) : absorb_growth<side::right>(parent, root);
        node = parent;
    }
}

void avl_tree_balancier::rebalance_for_erase(node_pointer node, node_pointer& root, node_pointer& leftmost,
                                             node_pointer& rightmost) noexcept {
    bool right_is_shorter = tree_node_base::relink_for_erase(node, root, leftmost, rightmost);
    node_pointer parent = node->parent;
    while (parent->colour != header_mark) {
        node_pointer top =
            right_is_shorter ? absorb_shrinking<side::right>(parent, root) : absorb_shrinking<side::left>(parent, root);
        if (top->colour != 0) {
            return;  // a subtree that still leans has kept its height
        }
        parent = top->parent;
        right_is_shorter = top == parent->right;
    }
}

}  // namespace zemtc
