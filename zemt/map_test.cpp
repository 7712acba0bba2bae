#include "zemt/map.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <set>
#include <string>

#include "testing/expect_error.hpp"
#include "testing/failing_allocator.hpp"
#include "zemt/set.hpp"
#include "zemt/stdexcept.hpp"
#include "zemt/string.hpp"

namespace zemtc {
namespace {

using avl_set = set<int, less<int>, avl_tree_balancier>;

constexpr const char* long_text = "a text that is too long to be kept inside of the string";

template <class Tree>
tree_node_base* root_of(const Tree& tree) {
    return tree.end().node()->parent;
}

/// "(left key:colour right)"
std::string shape_of(tree_node_base* node) {
    if (node == nullptr) {
        return "";
    }
    return '(' + shape_of(node->left) + std::to_string(*set<int>::iterator(node)) + ':' + std::to_string(node->colour) +
           shape_of(node->right) + ')';
}

template <class Tree>
Tree tree_of(std::initializer_list<int> keys, allocator& memory) {
    Tree tree(memory);
    for (const int key : keys) {
        tree.insert(key);
    }
    return tree;
}

/// Checks the links and the balancer's rule; returns the black height or, for AVL, the height.
template <class Tree>
int checked_height(const tree_node_base* node, const tree_node_base* parent) {
    if (node == nullptr) {
        return 0;
    }
    EXPECT_EQ(node->parent, parent);
    const int left = checked_height<Tree>(node->left, node);
    const int right = checked_height<Tree>(node->right, node);
    if constexpr (std::is_same_v<Tree, avl_set>) {
        EXPECT_TRUE(node->colour == right - left && std::abs(right - left) <= 1);
        return std::max(left, right) + 1;
    } else {
        EXPECT_EQ(left, right);
        EXPECT_TRUE(node->colour == tree_node_base::black || parent->colour == tree_node_base::black);
        return left + node->colour;
    }
}

template <class Tree>
void compare_random_changes_with_standard_set(allocator& memory, int header_mark) {
    Tree tree(memory);
    std::set<int> model;
    std::mt19937 random(1);
    for (int step = 0; step < 6000 && !testing::Test::HasFailure(); ++step) {
        const auto key = static_cast<int>(random() % (step < 1000 ? 5 : 100));
        if (random() % 2 == 0) {
            const auto [position, inserted] = tree.insert(key);
            EXPECT_EQ(inserted, model.insert(key).second);
            EXPECT_EQ(*position, key);
        } else {
            EXPECT_EQ(tree.erase(key), model.erase(key));
        }
        checked_height<Tree>(root_of(tree), tree.end().node());
        EXPECT_EQ(tree.size(), model.size());
        EXPECT_TRUE(std::equal(tree.begin(), tree.end(), model.begin(), model.end()));
        EXPECT_TRUE(std::equal(model.rbegin(), model.rend(), std::make_reverse_iterator(tree.end())));
    }
    EXPECT_EQ(shape_of(root_of(Tree(tree))), shape_of(root_of(tree)));

    tree.erase(tree.begin(), tree.end());
    const tree_node_base* header = tree.end().node();
    EXPECT_TRUE(header->parent == nullptr && header->left == header && header->right == header);
    EXPECT_EQ(header->colour, header_mark);
}

class TreeTest : public testing::Test {
protected:
    testing::FailingAllocator memory;
    testing::FailingAllocator other_memory;
};

TEST_F(TreeTest, BalancersGiveTheKnownShapes) {
    EXPECT_EQ(shape_of(root_of(tree_of<set<int>>({1, 2, 3}, memory))), "((1:0)2:1(3:0))");
    EXPECT_EQ(shape_of(root_of(tree_of<set<int>>({1, 2, 3, 4, 5, 6, 7, 5}, memory))),
              "((1:1)2:1((3:1)4:0((5:0)6:1(7:0))))");
    EXPECT_EQ(shape_of(root_of(tree_of<avl_set>({3, 2, 1}, memory))), "((1:0)2:0(3:0))");
    EXPECT_EQ(shape_of(root_of(tree_of<avl_set>({1, 3, 2}, memory))), "((1:0)2:0(3:0))");
}

TEST_F(TreeTest, RandomChangesKeepOrderAndBalance) {
    compare_random_changes_with_standard_set<set<int>>(memory, 100);
    compare_random_changes_with_standard_set<avl_set>(memory, 101);
}

TEST_F(TreeTest, ReportsACorruptedAvlBalance) {
    auto tree = tree_of<avl_set>({2}, memory);
    root_of(tree)->colour = 7;
    EXPECT_EQ(testing::messageOf<wrong_enum_type>([&] { tree.insert(1); }),
              "Unexpected enum type 7: left subtree check");
}

TEST_F(TreeTest, FindsBounds) {
    const auto tree = tree_of<set<int>>({10, 20, 30}, memory);
    EXPECT_EQ(*tree.lower_bound(20), 20);
    EXPECT_EQ(*tree.lower_bound(21), 30);
    EXPECT_EQ(*tree.upper_bound(20), 30);
    EXPECT_EQ(tree.lower_bound(31), tree.end());
    EXPECT_EQ(tree.find(15), tree.end());
}

TEST_F(TreeTest, MapInsertKeepsAndIndexReplaces) {
    map<string, string> texts(memory);
    const string key(long_text, other_memory);
    const string second_key("b", other_memory);
    EXPECT_TRUE(texts.insert({key, key}).second);
    const auto entry = texts.begin();
    EXPECT_FALSE(texts.insert(key, second_key).second);
    EXPECT_EQ(entry->second, long_text);
    EXPECT_EQ(other_memory.liveBlocks(), 1U);

    texts[key] = "replaced";
    texts[second_key] = texts[key];
    EXPECT_EQ(entry->second, "replaced");
    EXPECT_EQ(texts.find(second_key)->second, "replaced");
}

TEST_F(TreeTest, MapHoldsValuesThatOnlyMove) {
    map<int, auto_ptr<int>> owners(memory);
    EXPECT_FALSE(owners[1].get());
    owners[1] = make_auto<int>(memory, 5);
    owners[2] = make_auto<int>(memory, 6);
    const auto moved = std::move(owners);
    EXPECT_EQ(*moved.begin()->second + *(--moved.end())->second, 11);
}

TEST_F(TreeTest, SwapAndAssignmentKeepTheAllocator) {
    auto here = tree_of<set<int>>({1, 2, 3}, memory);
    set<int> there(other_memory);
    here.swap(there);
    EXPECT_EQ(here.begin(), here.end());
    EXPECT_EQ(memory.liveBlocks(), 0U);
    here = there;
    EXPECT_EQ(here, there);
    EXPECT_EQ(memory.liveBlocks(), 3U);
}

TEST_F(TreeTest, FailedInsertOrCopyLeaksNothing) {
    map<int, string> source(memory);
    for (int key = 0; key < 7; ++key) {
        source[key] = long_text;
    }
    const unsigned failures = testing::failEachAllocation([&](allocator& failing) {
        map<int, string> copy(source, failing);
        copy[7] = long_text;
    });
    EXPECT_EQ(failures, 16U);
}

}  // namespace
}  // namespace zemtc
