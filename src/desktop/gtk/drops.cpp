#include "desktop/gtk/drops.h"

#include <fmt/format.h>
#include <webkit2/webkit2.h>

#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace corvid::desktop {
namespace {

// Pages read only files that somebody has chosen. So this has the dropped ones chosen, and nobody is asked.
constexpr std::string_view tell_script = R"js((type, x, y, accept) => {
  const tell = (place, type, files) => {
    const dataTransfer = new DataTransfer();
    for (const file of files) dataTransfer.items.add(file);
    const about = {bubbles: true, cancelable: true, composed: true, clientX: x, clientY: y, dataTransfer};
    place?.dispatchEvent(new DragEvent(type, about));
  };
  const place = type === "dragleave" ? null : document.elementFromPoint(x, y);
  if (type === "drop") {
    const chooser = globalThis.chooser = document.createElement("input");
    Object.assign(chooser, {type: "file", multiple: true, accept});
    chooser.onchange = () => tell(place, type, chooser.files);
    return chooser.click();
  }
  const unknown = [new File([], "")];
  if (place !== globalThis.place) tell(globalThis.place, "dragleave", unknown);
  tell(globalThis.place = place, "dragover", unknown);
})js";

// By this we know the script's wish for files among those of the page.
constexpr const char* dropped_type = "application/x-corvid-dropped";

GdkAtom address_list() {
  return gdk_atom_intern_static_string("text/uri-list");
}

bool brings_addresses(GdkDragContext* drag) {
  return g_list_find(gdk_drag_context_list_targets(drag), address_list()) != nullptr;
}

std::vector<std::string> read_files(GtkSelectionData* addresses) {
  std::vector<std::string> files;
  const std::unique_ptr<char*, decltype(&g_strfreev)> all(gtk_selection_data_get_uris(addresses), g_strfreev);
  for (char** address = all.get(); address && *address; ++address) {
    const std::unique_ptr<char, decltype(&g_free)> path(g_filename_from_uri(*address, nullptr, nullptr),
                                                        g_free);
    if (path) files.emplace_back(path.get());
  }
  return files;
}

/// Takes what is dragged over a page before the library sees it, if it is files.
class FileDrops {
 public:
  explicit FileDrops(WebKitWebView* page);

 private:
  bool move(GdkDragContext* drag, int x, int y, guint time);
  void learn(GdkDragContext* drag, GtkSelectionData* addresses, guint time);
  void leave();
  bool drop(GdkDragContext* drag, int x, int y, guint time);
  bool choose(WebKitFileChooserRequest* request);
  void tell_page(const char* event) const;

  WebKitWebView* const page_;
  bool is_over_ = false;
  bool asks_ = false;  // what is dragged
  int x_ = 0, y_ = 0;
  std::vector<std::string> files_;  // that are dragged, or on their way into the page
};

FileDrops::FileDrops(WebKitWebView* page) : page_(page) {
  g_signal_connect(page, "drag-motion",
                   G_CALLBACK(+[](GtkWidget*, GdkDragContext* drag, int x, int y, guint time,
                                  FileDrops* drops) -> gboolean { return drops->move(drag, x, y, time); }),
                   this);
  g_signal_connect(page, "drag-data-received",
                   G_CALLBACK(+[](GtkWidget*, GdkDragContext* drag, int, int, GtkSelectionData* data, guint,
                                  guint time, FileDrops* drops) { drops->learn(drag, data, time); }),
                   this);
  g_signal_connect(page, "drag-leave",
                   G_CALLBACK(+[](GtkWidget*, GdkDragContext*, guint, FileDrops* drops) { drops->leave(); }),
                   this);
  g_signal_connect(page, "drag-drop",
                   G_CALLBACK(+[](GtkWidget*, GdkDragContext* drag, int x, int y, guint time,
                                  FileDrops* drops) -> gboolean { return drops->drop(drag, x, y, time); }),
                   this);
  g_signal_connect(page, "run-file-chooser",
                   G_CALLBACK(+[](WebKitWebView*, WebKitFileChooserRequest* request,
                                  FileDrops* drops) -> gboolean { return drops->choose(request); }),
                   this);
}

bool FileDrops::move(GdkDragContext* drag, int x, int y, guint time) {
  x_ = x;
  y_ = y;
  if (!std::exchange(is_over_, true)) {
    files_.clear();
    // What comes out of a page is no file, though a picture has an address.
    asks_ = !gtk_drag_get_source_widget(drag) && brings_addresses(drag);
    if (asks_) gtk_drag_get_data(GTK_WIDGET(page_), drag, address_list(), time);
  }
  if (asks_) {
    gdk_drag_status(drag, GdkDragAction{}, time);
    return true;
  }
  if (files_.empty()) return false;
  tell_page("dragover");
  gdk_drag_status(drag, GDK_ACTION_COPY, time);
  return true;
}

void FileDrops::learn(GdkDragContext* drag, GtkSelectionData* addresses, guint time) {
  if (!std::exchange(asks_, false)) return;
  g_signal_stop_emission_by_name(page_, "drag-data-received");
  files_ = read_files(addresses);
  gboolean is_taken = FALSE;
  if (is_over_) g_signal_emit_by_name(page_, "drag-motion", drag, x_, y_, time, &is_taken);
}

/// Also comes before each drop.
void FileDrops::leave() {
  is_over_ = false;
  if (!files_.empty()) tell_page("dragleave");
}

bool FileDrops::drop(GdkDragContext* drag, int x, int y, guint time) {
  if (files_.empty()) return false;
  x_ = x;
  y_ = y;
  tell_page("drop");
  gtk_drag_finish(drag, TRUE, FALSE, time);
  return true;
}

bool FileDrops::choose(WebKitFileChooserRequest* request) {
  const char* const* types = webkit_file_chooser_request_get_mime_types(request);
  if (!types || !types[0] || types[0] != std::string_view(dropped_type)) return false;
  std::vector<const char*> paths;
  for (const std::string& file : files_) paths.push_back(file.c_str());
  paths.push_back(nullptr);
  webkit_file_chooser_request_select_files(request, paths.data());
  files_.clear();
  return true;
}

void FileDrops::tell_page(const char* event) const {
  const double zoom = webkit_web_view_get_zoom_level(page_);
  const std::string call =
      fmt::format("({})(\"{}\", {}, {}, \"{}\")", tell_script, event, x_ / zoom, y_ / zoom, dropped_type);
  // Apart from the page's own names.
  webkit_web_view_evaluate_javascript(page_, call.data(), static_cast<gssize>(call.size()), "drops", nullptr,
                                      nullptr, nullptr, nullptr);
}

/// Runs before the library's own part of the object is made, whose answers to the same signals come later
/// then.
void begin_page(GTypeInstance* page, void*) {
  g_object_set_data_full(
      G_OBJECT(page), "drops", new FileDrops(WEBKIT_WEB_VIEW(page)),
      +[](void* drops) { delete static_cast<FileDrops*>(drops); });
}

}  // namespace

GType page_type() {
  static const GType type = [] {
    GTypeQuery view;
    g_type_query(WEBKIT_TYPE_WEB_VIEW, &view);
    return g_type_register_static_simple(WEBKIT_TYPE_WEB_VIEW, "CorvidPage", view.class_size, nullptr,
                                         view.instance_size, begin_page, GTypeFlags{});
  }();
  return type;
}

}  // namespace corvid::desktop
