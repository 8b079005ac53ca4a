// Windows with a page each, in GTK 3 and WebKitGTK.
#pragma once

#include <gtk/gtk.h>
#include <webkit2/webkit2.h>

#include <map>
#include <memory>
#include <string>
#include <utility>

#include "desktop/gtk/drops.h"
#include "desktop/gtk/owned.h"
#include "desktop/shell_host.h"

namespace corvid::desktop {

/// The program's own, in pixels.
Owned<GdkPixbuf> read_icon(int size);

struct Windows;

/// A window and its page. All signals get it as their data.
///
/// What its options say is copied before it is called, for it may destroy the window.
class Window {
 public:
  Window(Windows& all, WindowOptions options, WebKitWebView* opener);
  ~Window();
  Window(const Window&) = delete;
  Window& operator=(const Window&) = delete;

  void show(const std::string& activation);
  void load();
  void run(const std::string& script, GAsyncReadyCallback on_done = nullptr);
  bool in_use() const;
  bool shows_first_page() const { return options_.url.empty(); }
  GtkWindow* frame() const { return GTK_WINDOW(frame_); }
  WebKitWebView* view() const { return view_; }

 private:
  void connect_frame();
  void connect_view();
  void serve_first_page();

  void recover();
  void close();
  bool take_key(const GdkEventKey& event);
  void follow_load(WebKitLoadEvent event);
  WebKitWebView* open_further(const char* url);
  void show_further();
  void wait_for_answer();
  void answer_action(JSCValue* message, WebKitScriptMessageReply* reply) const;

  Windows& all_;
  const WindowOptions options_;
  GtkWidget* const frame_;
  WebKitWebView* view_ = nullptr;
  GtkWidget* emblem_ = nullptr;  // until the first page has loaded
  const bool shares_process_;    // with its opener, whose end is its own
  bool has_page_;
  bool load_failed_ = false;
  bool stands_ = false;  // its page has loaded
  gint64 stands_since_ = 0;
  int breaks_in_a_row_ = 0;
  int questions_ = 0;  // that its page asks and waits for
};

struct Windows {
  Window* find(const std::string& label) const {
    const auto found = by_label.find(label);
    return found == by_label.end() ? nullptr : found->second.get();
  }
  Window& add(WindowOptions options, WebKitWebView* opener = nullptr) {
    const std::string label = options.label;
    return *(by_label[label] = std::make_unique<Window>(*this, std::move(options), opener));
  }
  WebKitWebView* make_view() const {
    return WEBKIT_WEB_VIEW(
        g_object_new(page_type(), "web-context", context.get(), "settings", settings.get(), nullptr));
  }
  /// Starts the process of the page that is needed next, while its server starts.
  void prepare_view() {
    if (spare) return;
    spare.reset(WEBKIT_WEB_VIEW(g_object_ref_sink(make_view())));
    webkit_web_view_evaluate_javascript(spare.get(), "0", -1, nullptr, nullptr, nullptr, nullptr, nullptr);
  }
  /// Ends a page that has lost its window. The library would let one that hangs go on for ten seconds.
  void let_go(WebKitWebView* view);
  /// The one that was set last, before any window is there.
  void read_zoom();
  /// For all consoles, also at the next start.
  void set_zoom(double wanted);

  /// For the first page's buttons.
  std::function<Result<>(const std::string& action)> on_action;
  Owned<WebKitSettings> settings;
  Owned<WebKitWebContext> context;
  Owned<WebKitWebView> spare = {};
  std::string zoom_file = {};
  double zoom = 1;
  std::map<WebKitWebView*, guint> leaving = {};  // pages that have yet to end, and the timers that make them
  std::map<std::string, std::unique_ptr<Window>> by_label = {};
};

}  // namespace corvid::desktop
