// The tree of a session as text. It may be as deep as the session is long, so nothing here recurses.
#include "core/sessions/view.h"

namespace corvid {

struct SessionView::Tree {
  std::vector<std::vector<uint32_t>> children;  // by row
  std::vector<uint32_t> roots;
};

namespace {

/// Deeper nodes aren't folded.
constexpr size_t folding_depth = 200;

struct Frame {
  uint32_t row;
  size_t next_child = 0;
  std::vector<uint32_t> folded = {};  // what stood between the node above and this one
  uint32_t preview;                   // the row whose preview it shows
};

}  // namespace

SessionView::Tree SessionView::build_tree() const {
  Tree tree{.children = std::vector<std::vector<uint32_t>>(rows_.size())};
  std::vector<uint32_t> starts, all;
  for (const Row& row : rows_) {
    if (!row.id) continue;
    const uint32_t node = rows_by_id_.at(*row.id);  // an id given twice is one node
    all.push_back(node);
    if (row.parent == none || row.parent == node)
      starts.push_back(node);
    else
      tree.children[row.parent].push_back(node);
  }

  // Each node has one place: the first that is found from the roots, then from what they don't reach.
  std::vector<bool> placed(rows_.size());
  std::vector<uint32_t> open;
  const auto place = [&](uint32_t node) {
    if (placed[node]) return false;
    placed[node] = true;
    open.push_back(node);
    return true;
  };
  starts.insert(starts.end(), all.begin(), all.end());
  for (const uint32_t start : starts) {
    if (!place(start)) continue;
    tree.roots.push_back(start);
    while (!open.empty()) {
      const uint32_t node = open.back();
      open.pop_back();
      std::erase_if(tree.children[node], [&](uint32_t child) { return !place(child); });
    }
  }
  return tree;
}

Result<> SessionView::write_node_start(uint32_t row, std::string& text) const {
  text += R"({"entry":)";
  text += TRY(read_line(row));
  text += R"(,"children":[)";
  return {};
}

void SessionView::write_preview(uint32_t row, std::string& text) const {
  if (row == none) return;
  text += R"(,"branchPreview":{)";
  if (!rows_[row].preview_role.empty()) text += fmt::format(R"("role":"{}",)", rows_[row].preview_role);
  text += R"("text":)";
  append_json_string(text, rows_[row].preview);
  text += '}';
}

Result<std::string> SessionView::tree_json() const {
  const Tree tree = build_tree();
  const auto own_preview = [&](uint32_t row) { return rows_[row].preview.empty() ? none : row; };
  std::string text = "[";
  std::vector<Frame> path;
  for (const uint32_t root : tree.roots) {
    if (text.size() > 1) text += ',';
    TRY(write_node_start(root, text));
    path.push_back({.row = root, .preview = own_preview(root)});
    while (!path.empty()) {
      Frame& node = path.back();
      const auto& children = tree.children[node.row];
      if (node.next_child < children.size()) {
        if (node.next_child > 0) text += ',';
        uint32_t child = children[node.next_child++];
        std::vector<uint32_t> folded;
        uint32_t preview = none;  // of the first message on the way, which tells branches apart
        for (; path.size() <= folding_depth + 1 && tree.children[child].size() == 1;
             child = tree.children[child][0]) {
          folded.push_back(child);
          if (preview == none) preview = own_preview(child);
        }
        if (node.preview == none) node.preview = preview;
        if (preview == none) preview = own_preview(child);
        TRY(write_node_start(child, text));
        path.push_back({.row = child, .folded = std::move(folded), .preview = preview});
        continue;
      }
      text += ']';
      for (size_t i = 0; i < node.folded.size(); i++) {
        text += i == 0 ? R"(,"compressedEntryIds":[)" : ",";
        append_json_string(text, *rows_[node.folded[i]].id);
      }
      if (!node.folded.empty()) text += ']';
      write_preview(node.preview, text);
      text += '}';
      path.pop_back();
    }
  }
  text += ']';
  return text;
}

}  // namespace corvid
