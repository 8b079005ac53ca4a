/*
 * Shows the shell's windows with GTK and WebKitGTK and runs its steps on GTK's main loop. connect
 * prepares the surroundings, starts GTK and builds the settings and the web context that views
 * share; run then blocks until quit. Windows are kept in a map by label, and a label that is not
 * in it is passed over. Signals of a frame or its view go to their Window, which removes itself
 * from the map when it closes. The first page loads a little later than it is opened, while a
 * spare view starts its process for the window that follows.
 */
#include "desktop/gtk_host.h"

#include <gtk/gtk.h>
#ifdef GDK_WINDOWING_WAYLAND
#include <gdk/gdkwayland.h>
#endif
#include <webkit2/webkit2.h>

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <utility>

#include "os/file.h"
#include "os/path.h"
#include "os/process.h"

// Each pair marks the first byte and the one after the last, so lengths come from subtracting
// addresses.
extern "C" const char corvid_first_page[], corvid_first_page_end[], corvid_icon[], corvid_icon_end[];

namespace corvid::desktop {
namespace {

// unique_ptr doesn't call its deleter for null, so no check is needed here.
template <class Type>
struct Unref {
  void operator()(Type* object) const { g_object_unref(object); }
};
// It takes over one reference and adds none. A widget that is still floating has to be sunk before
// it is put in here.
template <class Type>
using Owned = std::unique_ptr<Type, Unref<Type>>;

using namespace std::chrono_literals;

/// Has the main loop call a function once. What was attached first runs first.
void run_later(GSource* source, std::function<void()> step) {
  using Step = std::function<void()>;
  // Idle sources rank below timers and events by default. With one priority for both kinds, a
  // posted step doesn't have to wait until the loop has nothing else to do.
  g_source_set_priority(source, G_PRIORITY_DEFAULT);
  g_source_set_callback(
      source,
      +[](void* step) -> gboolean {
        (*static_cast<Step*>(step))();
        // Removing the source also calls the function that deletes the step. The same happens if
        // the source ends without having run.
        return G_SOURCE_REMOVE;
      },
      new Step(std::move(step)), +[](void* step) { delete static_cast<Step*>(step); });
  // Null stands for the default context, the one that gtk_main serves. GLib lets other threads
  // attach sources too, and the step still runs on the thread of the main loop.
  g_source_attach(source, nullptr);
  g_source_unref(source);
}

// Scripts may open windows without a click, because on_new_window decides about each of them
// anyway. The final null ends the list of names and values.
Owned<WebKitSettings> make_settings() {
  return Owned<WebKitSettings>(webkit_settings_new_with_settings(
      // With some drivers windows would stay white.
      "hardware-acceleration-policy", WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER, "enable-webgl", FALSE,
      "javascript-can-open-windows-automatically", TRUE, "enable-page-cache", FALSE, nullptr));
}

// Cache and cookies both lie below the "pages" folder, so that folder holds all that is configured
// here.
Owned<WebKitWebContext> make_context(const std::string& data_directory) {
  const std::string folder = join_path(data_directory, "pages");
  const Owned<WebKitWebsiteDataManager> data(
      webkit_website_data_manager_new("base-data-directory", folder.c_str(), "base-cache-directory",
                                      join_path(folder, "cache").c_str(), nullptr));
  // All that pages need comes from this machine.
  webkit_website_data_manager_set_network_proxy_settings(data.get(), WEBKIT_NETWORK_PROXY_MODE_NO_PROXY,
                                                         nullptr);
  (void)create_folders(folder, secret_folder_mode);
  // Without a file WebKit would keep cookies in memory only, and they would be lost at the end of
  // the program.
  webkit_cookie_manager_set_persistent_storage(webkit_website_data_manager_get_cookie_manager(data.get()),
                                               join_path(folder, "cookies").c_str(),
                                               WEBKIT_COOKIE_PERSISTENT_STORAGE_SQLITE);
  // The context keeps its own reference to the data manager, so the local one may go.
  return Owned<WebKitWebContext>(webkit_web_context_new_with_website_data_manager(data.get()));
}

// The result is null if the bytes can't be decoded. The picture is fitted into the square without
// being distorted.
Owned<GdkPixbuf> read_icon(int size) {
  const Owned<GInputStream> bytes(
      g_memory_input_stream_new_from_data(corvid_icon, corvid_icon_end - corvid_icon, nullptr));
  return Owned<GdkPixbuf>(
      gdk_pixbuf_new_from_stream_at_scale(bytes.get(), size, size, TRUE, nullptr, nullptr));
}

/// Makes an empty file under the name, or else under one such as "notes (2).txt".
Result<std::string> reserve_name(const std::string& folder, const std::string& name) {
  const size_t dot = name.rfind('.');
  // The number goes before the last dot: "a.tar.gz" leads to "a.tar (2).gz". A name without a dot,
  // or with its only dot in front like ".profile", gets it at the end, as ".profile (2)".
  const size_t end = dot == 0 || dot == std::string::npos ? name.size() : dot;
  std::string path = join_path(folder, name);
  for (int number = 2;; ++number) {
    // Making the file at once, rather than looking whether the name is free, leaves no moment in
    // which another program could take it.
    const auto made = write_new_file_synced(path, "");
    if (made) return path;
    // Only a taken name is worth another try. Any other error, such as a folder that can't be
    // written, would come back for each number and the loop would not end.
    if (made.error().kind != ErrorKind::exists) return std::unexpected(made.error());
    path = join_path(folder, fmt::format("{} ({}){}", name.substr(0, end), number, name.substr(end)));
  }
}

void choose_destination(WebKitDownload* download, const char* suggested) {
  // This is null where the desktop has no such folder configured.
  const char* chosen = g_get_user_special_dir(G_USER_DIRECTORY_DOWNLOAD);
  const std::string folder = chosen ? chosen : join_path(g_get_home_dir(), "Downloads");
  const std::string name = file_name(suggested);
  (void)create_folders(folder);
  const auto path = reserve_name(folder, name.empty() ? "download" : name);
  // Without a reserved file there is no place to write to, so the download ends here.
  if (!path) return webkit_download_cancel(download);
  // reserve_name has just made the file, and WebKit would otherwise refuse a destination that
  // exists.
  webkit_download_set_allow_overwrite(download, TRUE);  // of the empty file
  webkit_download_set_destination(download, path->c_str());
}

struct Windows;

// It leads from a view back to its window, for callbacks that can't be sure that the window still
// exists.
constexpr const char* window_key = "window";  // a page's own, while it has one

/// A window and its page. All signals get it as their data.
///
/// What its options say is copied before it is called, for it may destroy the window.
class Window {
 public:
  // opener is null for a window that stands by itself, and otherwise the view whose page asked for
  // this one.
  Window(Windows& all, WindowOptions options, WebKitWebView* opener);
  ~Window();
  // Signals and the view's data hold the window's address, so it can be neither copied nor moved.
  Window(const Window&) = delete;
  Window& operator=(const Window&) = delete;

  void show(const std::string& activation);
  // Needed once after a window without an opener is made. It also serves to bring back a page
  // whose process has ended.
  void load();
  // Before there is a page the script is dropped, and on_done isn't called.
  void run(const std::string& script, GAsyncReadyCallback on_done = nullptr);
  bool in_use() const;
  // An empty address is all that marks the first page.
  bool shows_first_page() const { return options_.url.empty(); }
  GtkWindow* frame() const { return GTK_WINDOW(frame_); }
  WebKitWebView* view() const { return view_; }

 private:
  void connect_frame();
  void connect_view();
  void serve_first_page();

  void close();
  // Returns true if the key was used, which stops GTK from handing it on.
  bool take_key(const GdkEventKey& event);
  void follow_load(WebKitLoadEvent event);
  WebKitWebView* open_further(const char* url);
  void show_further();
  void wait_for_answer();
  void answer_action(JSCValue* message, WebKitScriptMessageReply* reply) const;

  Windows& all_;
  // Constant, since the label must stay the key under which the map holds this window.
  const WindowOptions options_;
  // GTK keeps a top-level window until it is destroyed explicitly, which the destructor does.
  GtkWidget* const frame_;
  // Borrowed: the overlay inside the frame holds the reference.
  WebKitWebView* view_ = nullptr;
  GtkWidget* emblem_ = nullptr;  // until the first page has loaded
  bool has_page_;
  // Set by "load-failed" and cleared as the next load starts, so that follow_load can tell a
  // failed end from a good one.
  bool load_failed_ = false;
  bool stands_ = false;  // its page has loaded
  int questions_ = 0;    // that its page asks and waits for
};

// What the windows have in common, and the windows themselves. They keep a reference to it, so it
// must stay in place as long as there is one.
struct Windows {
  Window* find(const std::string& label) const {
    const auto found = by_label.find(label);
    return found == by_label.end() ? nullptr : found->second.get();
  }
  // If the label is taken, the new window is built first and the old one destroyed when it is
  // replaced.
  Window& add(WindowOptions options, WebKitWebView* opener = nullptr) {
    // Copied beforehand, as the options are moved into the window.
    const std::string label = options.label;
    return *(by_label[label] = std::make_unique<Window>(*this, std::move(options), opener));
  }
  // The reference is still floating: whoever calls this has to put the view into a container or
  // sink it.
  WebKitWebView* make_view() const {
    return WEBKIT_WEB_VIEW(g_object_new(WEBKIT_TYPE_WEB_VIEW, "web-context", context.get(), "settings",
                                        settings.get(), nullptr));
  }
  /// Starts the process of the page that is needed next, while its server starts.
  void prepare_view() {
    if (spare) return;
    // No container holds the spare yet, so the floating reference is turned into one that we own.
    spare.reset(WEBKIT_WEB_VIEW(g_object_ref_sink(make_view())));
    // WebKit starts a web process once there is something to run in it. The script itself does
    // nothing, and its result is ignored.
    webkit_web_view_evaluate_javascript(spare.get(), "0", -1, nullptr, nullptr, nullptr, nullptr, nullptr);
  }
  void set_zoom(double wanted) {
    // A step up from 4.9 would give 5.39 and ends at 5.
    zoom = std::clamp(wanted, 0.3, 5.0);
    for (const auto& [label, window] : by_label) webkit_web_view_set_zoom_level(window->view(), zoom);
  }

  GtkHostOptions options;
  Owned<WebKitSettings> settings;
  Owned<WebKitWebContext> context;
  // Filled by prepare_view, and empty again as soon as a window has taken it.
  Owned<WebKitWebView> spare = {};
  double zoom = 1;
  // Last on purpose: members are destroyed in reverse order, so the windows go while the context
  // and the settings are still there.
  std::map<std::string, std::unique_ptr<Window>> by_label = {};
};

// A page with an opener is loaded by WebKit, so has_page_ starts as true there and as false
// elsewhere.
Window::Window(Windows& all, WindowOptions options, WebKitWebView* opener)
    : all_(all),
      options_(std::move(options)),
      frame_(gtk_window_new(GTK_WINDOW_TOPLEVEL)),
      has_page_(opener) {
  if (opener) {
    // It shares its opener's process, settings and first script.
    view_ = WEBKIT_WEB_VIEW(g_object_new(WEBKIT_TYPE_WEB_VIEW, "related-view", opener, nullptr));
  } else {
    // Taking the spare saves the start of a process. The first page doesn't take it, so that it is
    // left for the window behind it.
    view_ = all_.spare && !shows_first_page() ? all_.spare.get() : all_.make_view();
    const auto script =
        webkit_user_script_new(options_.first_script.c_str(), WEBKIT_USER_CONTENT_INJECT_TOP_FRAME,
                               WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, nullptr, nullptr);
    // It is added before a load begins, so that it is there when the first document starts.
    webkit_user_content_manager_add_script(webkit_web_view_get_user_content_manager(view_), script);
    webkit_user_script_unref(script);
  }
  webkit_web_view_set_zoom_level(view_, all_.zoom);
  const auto [width, height] = options_.size;
  gtk_window_set_title(frame(), "Corvid");
  gtk_window_set_default_size(frame(), width, height);
  gtk_window_set_position(frame(), GTK_WIN_POS_CENTER);
  gtk_window_set_resizable(frame(), options_.resizable);
  // A window of fixed size takes its size from what its content requests, so the full size is
  // requested for it. A resizable one is only kept from getting smaller than its smallest size, if
  // that is given.
  if (const auto smallest = options_.resizable ? options_.smallest : options_.size)
    gtk_widget_set_size_request(GTK_WIDGET(view_), smallest->width, smallest->height);
  GtkWidget* layers = gtk_overlay_new();
  gtk_container_add(GTK_CONTAINER(layers), GTK_WIDGET(view_));
  // The overlay has its own reference by now. Released any earlier, the spare would take the view
  // with it.
  if (view_ == all_.spare.get()) all_.spare.reset();
  gtk_container_add(GTK_CONTAINER(frame_), layers);
  gtk_widget_show_all(layers);
  // So that a page which loads before it is seen already knows its size. Others would lose the one that their
  // opener has asked for.
  GtkAllocation area{.x = 0, .y = 0, .width = width, .height = height};
  if (!opener) gtk_widget_size_allocate(GTK_WIDGET(view_), &area);
  // From now on late callbacks can find this window through its view.
  g_object_set_data(G_OBJECT(view_), window_key, this);
  connect_frame();
  connect_view();
  // Comes last because the emblem is laid over the finished layers.
  if (shows_first_page()) serve_first_page();
}

// First the ways back to this object are cut, then the widgets are destroyed, because that emits
// signals again. The view goes with the frame that contains it.
Window::~Window() {
  g_object_set_data(G_OBJECT(view_), window_key, nullptr);
  g_signal_handlers_disconnect_by_data(frame_, this);
  g_signal_handlers_disconnect_by_data(view_, this);
  if (shows_first_page())
    g_signal_handlers_disconnect_by_data(webkit_web_view_get_user_content_manager(view_), this);
  gtk_widget_destroy(frame_);
}

void Window::connect_frame() {
  g_signal_connect(frame_, "delete-event", G_CALLBACK(+[](GtkWidget*, GdkEvent*, Window* window) -> gboolean {
                     window->close();
                     // With FALSE, GTK would destroy the frame behind the back of the object that
                     // still points to it.
                     return TRUE;
                   }),
                   this);
  // After the page, which may have another use for the key.
  g_signal_connect_after(frame_, "key-press-event",
                         G_CALLBACK(+[](GtkWidget*, GdkEventKey* event, Window* window) -> gboolean {
                           return window->take_key(*event);
                         }),
                         this);
}

void Window::connect_view() {
  g_signal_connect(
      view_, "load-changed",
      G_CALLBACK(+[](WebKitWebView*, WebKitLoadEvent event, Window* window) { window->follow_load(event); }),
      this);
  // What stood there before stays: there is no way back from a page of the library's own.
  g_signal_connect(view_, "load-failed",
                   G_CALLBACK(+[](WebKitWebView*, WebKitLoadEvent, char*, GError*,
                                  Window* window) -> gboolean { return window->load_failed_ = true; }),
                   this);
  // stands_ is cleared before the new attempt and set again only by a load that succeeds. So a
  // page that breaks while it loads is tried once and not forever. The attempt goes to the address
  // from the options, not to where people had got to.
  g_signal_connect(view_, "web-process-terminated",
                   G_CALLBACK(+[](WebKitWebView*, WebKitWebProcessTerminationReason, Window* window) {
                     // One that never stood would only break again.
                     if (std::exchange(window->stands_, false)) window->load();
                   }),
                   this);
  g_signal_connect(
      view_, "create", G_CALLBACK(+[](WebKitWebView*, WebKitNavigationAction* action, Window* window) {
        // Null refuses the new window, and a view tells WebKit where to go on with the page.
        return window->open_further(webkit_uri_request_get_uri(webkit_navigation_action_get_request(action)));
      }),
      this);
  g_signal_connect(view_, "ready-to-show",
                   G_CALLBACK(+[](WebKitWebView*, Window* window) { window->show_further(); }), this);
  g_signal_connect(view_, "close", G_CALLBACK(+[](WebKitWebView*, Window* window) { window->close(); }),
                   this);
  g_signal_connect(view_, "script-dialog",
                   G_CALLBACK(+[](WebKitWebView*, WebKitScriptDialog*, Window* window) -> gboolean {
                     window->wait_for_answer();
                     return FALSE;  // the library shows it
                   }),
                   this);
  if (options_.follows_page_title)
    g_signal_connect(view_, "notify::title",
                     G_CALLBACK(+[](WebKitWebView* view, GParamSpec*, Window* window) {
                       const char* title = webkit_web_view_get_title(view);
                       // A page without a title keeps the one that the window had before.
                       if (title && *title) gtk_window_set_title(window->frame(), title);
                     }),
                     this);
}

/// The page stays the one in it, and is the only one whose buttons we hear.
void Window::serve_first_page() {
  WebKitUserContentManager* content = webkit_web_view_get_user_content_manager(view_);
  // The part after the colons has to match the name registered below. Connecting first makes sure
  // that an early message finds its handler.
  g_signal_connect(content, "script-message-with-reply-received::desktop_action",
                   G_CALLBACK(+[](WebKitUserContentManager*, JSCValue* message,
                                  WebKitScriptMessageReply* reply, Window* window) -> gboolean {
                     window->answer_action(message, reply);
                     // TRUE tells WebKit that the reply is taken care of.
                     return TRUE;
                   }),
                   this);
  webkit_user_content_manager_register_script_message_handler_with_reply(content, "desktop_action", nullptr);
  g_signal_connect(view_, "decide-policy",
                   G_CALLBACK(+[](WebKitWebView*, WebKitPolicyDecision* decision,
                                  WebKitPolicyDecisionType type, Window*) -> gboolean {
                     // FALSE leaves other kinds of decision, such as those about responses, to the
                     // library.
                     if (type != WEBKIT_POLICY_DECISION_TYPE_NAVIGATION_ACTION) return FALSE;
                     WebKitNavigationAction* action = webkit_navigation_policy_decision_get_navigation_action(
                         WEBKIT_NAVIGATION_POLICY_DECISION(decision));
                     const std::string_view url =
                         webkit_uri_request_get_uri(webkit_navigation_action_get_request(action));
                     // Text that is loaded without a base address has this one, so the first page
                     // itself gets through and links away from it don't.
                     if (url == "about:blank") return FALSE;
                     webkit_policy_decision_ignore(decision);
                     return TRUE;
                   }),
                   this);
  // gtk_true returns TRUE, which counts as handled, so no menu appears.
  g_signal_connect(view_, "context-menu", G_CALLBACK(gtk_true), this);
  // What is seen until the page is painted.
  const Owned<GtkCssProvider> style(gtk_css_provider_new());
  gtk_css_provider_load_from_data(style.get(), "window { background: #0e2925 }", -1, nullptr);
  gtk_style_context_add_provider(gtk_widget_get_style_context(frame_), GTK_STYLE_PROVIDER(style.get()),
                                 GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);
  // All zero is fully transparent, so the colour of the window shows through the view until the
  // page paints its own.
  const GdkRGBA clear{};
  webkit_web_view_set_background_color(view_, &clear);
  const Owned<GdkPixbuf> icon = read_icon(64);
  emblem_ = gtk_image_new_from_pixbuf(icon.get());
  // The overlay is the only child of the frame. The emblem lies above the view there until
  // follow_load destroys it.
  gtk_overlay_add_overlay(GTK_OVERLAY(gtk_bin_get_child(GTK_BIN(frame_))), emblem_);
  // The constructor's call that showed everything came before the emblem existed.
  gtk_widget_show(emblem_);
}

void Window::load() {
  // Set before the load, as run refuses its work until then.
  has_page_ = true;
  if (!shows_first_page()) return webkit_web_view_load_uri(view_, options_.url.c_str());
  // The embedded bytes need not end with a zero, but the library expects one, which the string
  // adds.
  const std::string page(corvid_first_page, corvid_first_page_end);
  webkit_web_view_load_html(view_, page.c_str(), nullptr);
}

void Window::show(const std::string& activation) {
  if (!activation.empty()) {
#ifdef GDK_WINDOWING_WAYLAND
    GdkDisplay* display = gtk_widget_get_display(frame_);
    if (GDK_IS_WAYLAND_DISPLAY(display))
      gdk_wayland_display_set_startup_notification_id(display, activation.c_str());
#endif
    // Comes before the window is presented, for that is when GTK uses the token to ask for the
    // focus.
    gtk_window_set_startup_id(frame(), activation.c_str());
  }
  gtk_window_present(frame());
}

// Only a window that is visible, not minimized and active counts as in use. While its page waits
// for an answer it doesn't count, even if it has the focus.
bool Window::in_use() const {
  GdkWindow* window = gtk_widget_get_window(frame_);
  return gtk_widget_get_visible(frame_) && window &&
         (gdk_window_get_state(window) & GDK_WINDOW_STATE_ICONIFIED) == 0 && gtk_window_is_active(frame()) &&
         questions_ == 0;
}

void Window::run(const std::string& script, GAsyncReadyCallback on_done) {
  if (!has_page_) return;  // the library would start a process for it
  webkit_web_view_evaluate_javascript(view_, script.data(), static_cast<gssize>(script.size()), nullptr,
                                      nullptr, nullptr, on_done, nullptr);
}

// The callback and the label are copied because on_close may destroy this window. If it returns
// false the window stays, and without a callback it closes at once.
void Window::close() {
  const auto on_close = options_.on_close;
  Windows& all = all_;
  const std::string label = options_.label;
  if (!on_close || on_close()) all.by_label.erase(label);
}

bool Window::take_key(const GdkEventKey& event) {
  // Caps Lock and Num Lock aren't in the mask, so they don't get in the way of the shortcuts.
  const guint modifiers = event.state & gtk_accelerator_get_default_mod_mask();
  // Shift may be held too, since a plus often needs it. With Alt added the comparison fails.
  const bool control = (modifiers & ~GDK_SHIFT_MASK) == GDK_CONTROL_MASK;
  if (shows_first_page()) return false;
  // F5 counts only without modifiers. Three steps up from 1 give about 1.33, as each multiplies by
  // 1.1.
  if (event.keyval == GDK_KEY_F5 && modifiers == 0)
    webkit_web_view_reload(view_);
  else if (control &&
           (event.keyval == GDK_KEY_plus || event.keyval == GDK_KEY_equal || event.keyval == GDK_KEY_KP_Add))
    all_.set_zoom(all_.zoom * 1.1);
  else if (control && (event.keyval == GDK_KEY_minus || event.keyval == GDK_KEY_KP_Subtract))
    all_.set_zoom(all_.zoom / 1.1);
  else if (control && (event.keyval == GDK_KEY_0 || event.keyval == GDK_KEY_KP_0))
    all_.set_zoom(1);
  else
    return false;
  return true;
}

void Window::follow_load(WebKitLoadEvent event) {
  if (event == WEBKIT_LOAD_STARTED) load_failed_ = false;
  // Run at each commit, because a new document knows nothing of what ran in the one before.
  if (event == WEBKIT_LOAD_COMMITTED && !options_.page_script.empty()) run(options_.page_script);
  // A load that has failed is finished too.
  if (event != WEBKIT_LOAD_FINISHED || load_failed_) return;
  stands_ = true;
  // The pointer is emptied along with the widget, so a later load doesn't destroy it a second
  // time.
  if (emblem_) gtk_widget_destroy(std::exchange(emblem_, nullptr));
  // Nothing may follow that touches a member, as the callback may have destroyed the window.
  if (const auto on_loaded = options_.on_loaded) on_loaded();
}

WebKitWebView* Window::open_further(const char* url) {
  auto wanted = options_.on_new_window ? options_.on_new_window(url) : std::nullopt;
  // The view must be related to this one, which is why it is passed on as the opener. The new
  // window stays hidden until "ready-to-show".
  return wanted ? all_.add(*std::move(wanted), view_).view() : nullptr;
}

/// Only now is it known which size the page has asked for.
void Window::show_further() {
  GdkRectangle wanted;
  webkit_window_properties_get_geometry(webkit_web_view_get_window_properties(view_), &wanted);
  // If either side is missing, the window keeps the size from its options.
  if (wanted.width > 0 && wanted.height > 0) gtk_window_resize(frame(), wanted.width, wanted.height);
  show("");
}

/// A page that waits for an answer runs no script. So it has its answer once it has run one.
void Window::wait_for_answer() {
  // Dialogs are counted, because the next may come before the script for the last one has
  // answered.
  ++questions_;
  run(
      "0", +[](GObject* view, GAsyncResult*, void*) {
        // The window may have closed in the meantime, so it is looked up instead of being passed
        // along.
        if (auto* window = static_cast<Window*>(g_object_get_data(view, window_key))) --window->questions_;
      });
}

void Window::answer_action(JSCValue* message, WebKitScriptMessageReply* reply) const {
  const Owned<JSCValue> action(jsc_value_object_get_property(message, "action"));
  // The text belongs to us and has to be freed with g_free, whatever becomes of the action.
  const std::unique_ptr<char, decltype(&g_free)> name(jsc_value_to_string(action.get()), g_free);
  const Owned<JSCValue> nothing(jsc_value_new_null(jsc_value_get_context(message)));
  // Keeps the reply usable until it is answered, even if the action ends the window.
  webkit_script_message_reply_ref(reply);
  // The page waits on a promise: null fulfils it, and an error rejects it with its message.
  if (const auto done = all_.options.on_action(name.get()))
    webkit_script_message_reply_return_value(reply, nothing.get());
  else
    webkit_script_message_reply_return_error_message(reply, done.error().message.c_str());
  webkit_script_message_reply_unref(reply);
}

}  // namespace

// Keeps the types of GTK and WebKit out of the header.
struct GtkHost::Impl {
  Windows windows;
  // Waits here from take_activation until the next show_window uses it up.
  std::string activation = {};
};

GtkHost::GtkHost(std::unique_ptr<Impl> impl) : impl_(std::move(impl)) {}
// Defined here because the header doesn't know the complete Impl, which unique_ptr needs to delete
// it.
GtkHost::~GtkHost() = default;

// The order matters: the environment and the program's name are set before GTK starts, and
// windows, icons and the web context come after it.
Result<std::unique_ptr<GtkHost>> GtkHost::connect(GtkHostOptions options) {
  // Otherwise it would draw pages with the graphics card all the same, once they are painted.
  g_setenv("WEBKIT_DISABLE_DMABUF_RENDERER", "1", TRUE);
  // GTK takes from this the name under which the desktop knows the windows.
  g_set_prgname(options.identifier.c_str());
  g_set_application_name("Corvid");
  // Unlike gtk_init, this returns when there is no display instead of ending the program.
  if (!gtk_init_check(nullptr, nullptr)) return fail("There is no display to show a window on");
  gtk_window_set_default_icon(read_icon(192).get());
  // Read from the options before they are moved away below.
  auto context = make_context(options.data_directory);
  // Connected to the context, so it covers the downloads of all pages that share it.
  g_signal_connect(
      context.get(), "download-started", G_CALLBACK(+[](WebKitWebContext*, WebKitDownload* download) {
        g_signal_connect(download, "decide-destination", G_CALLBACK(choose_destination), nullptr);
      }),
      nullptr);
  // The constructor is private, which is why make_unique can't be used for the host itself.
  return std::unique_ptr<GtkHost>(new GtkHost(std::make_unique<Impl>(
      Impl{{.options = std::move(options), .settings = make_settings(), .context = std::move(context)}})));
}

// Blocks until quit. Steps that were posted earlier wait and run once the loop does.
void GtkHost::run() {
  gtk_main();
}

void GtkHost::take_activation(const std::string& token) {
  // A later token replaces one that has not been used.
  impl_->activation = token;
}

// The step doesn't run within this call, even when it is made from the main loop itself.
void GtkHost::post(std::function<void()> step) {
  run_later(g_idle_source_new(), std::move(step));
}

void GtkHost::after(std::chrono::nanoseconds delay, std::function<void()> step) {
  // Rounded up, so that a step doesn't come too early: 1.2 milliseconds become 2, where cutting
  // off would give 1.
  const auto wait = std::chrono::ceil<std::chrono::milliseconds>(delay).count();
  run_later(g_timeout_source_new(static_cast<guint>(wait)), std::move(step));
}

Result<> GtkHost::open_window(WindowOptions options) {
  // Both are copied first, as the options are moved into the window.
  const bool visible = options.visible;
  const std::string label = options.label;
  Window& window = impl_->windows.add(std::move(options));
  if (window.shows_first_page()) {
    // Has to come after the first window was added, and before the one that is to take the spare.
    impl_->windows.prepare_view();
    // Mostly the console is there before anybody could read the first page, and sooner if it needn't share
    // the processor.
    after(300ms, [this, label] {
      // The label is looked up again, since the window may have closed within the 300
      // milliseconds.
      if (Window* opened = impl_->windows.find(label)) opened->load();
    });
  } else {
    window.load();
  }
  // Shown without the activation token, which stays for show_window.
  if (visible) window.show("");
  return {};
}

// The labels come in the sorted order of the map.
std::vector<std::string> GtkHost::windows() const {
  std::vector<std::string> labels;
  for (const auto& [label, window] : impl_->windows.by_label) labels.push_back(label);
  return labels;
}

void GtkHost::show_window(const std::string& label) {
  // The token is good for one use, so it is emptied as it is taken. If there is no such window, it
  // is kept for the next call.
  if (Window* window = impl_->windows.find(label)) window->show(std::exchange(impl_->activation, {}));
}

void GtkHost::destroy_window(const std::string& label) {
  // on_close isn't asked here, unlike when people close the window.
  impl_->windows.by_label.erase(label);
}

bool GtkHost::in_use(const std::string& label) const {
  const Window* window = impl_->windows.find(label);
  return window && window->in_use();
}

// Does nothing if the window is gone or has no page yet.
void GtkHost::run_script(const std::string& label, const std::string& script) {
  if (Window* window = impl_->windows.find(label)) window->run(script);
}

// Returns at once, and the answer comes later from the main loop. Without a main window the dialog
// stands by itself.
void GtkHost::ask(Question question, std::function<void(bool)> on_answer) {
  using Answer = std::function<void(bool)>;
  const Window* parent = impl_->windows.find("main");
  GtkWidget* dialog =
      gtk_message_dialog_new(parent ? parent->frame() : nullptr, GTK_DIALOG_MODAL, GTK_MESSAGE_WARNING,
                             GTK_BUTTONS_NONE, "%s", question.text.c_str());
  gtk_window_set_title(GTK_WINDOW(dialog), question.title.c_str());
  gtk_dialog_add_button(GTK_DIALOG(dialog), question.cancel.c_str(), GTK_RESPONSE_CANCEL);
  gtk_dialog_add_button(GTK_DIALOG(dialog), question.confirm.c_str(), GTK_RESPONSE_OK);
  // Enter confirms the question.
  gtk_dialog_set_default_response(GTK_DIALOG(dialog), GTK_RESPONSE_OK);
  g_signal_connect_data(
      dialog, "response", G_CALLBACK(+[](GtkWidget* dialog, int response, Answer* on_answer) {
        // Destroying the dialog also deletes the stored function, so it is copied before it is
        // called.
        const Answer answer = *on_answer;
        gtk_widget_destroy(dialog);
        // Closing the dialog without a button counts as no, like the cancel button.
        answer(response == GTK_RESPONSE_OK);
      }),
      new Answer(std::move(on_answer)),
      +[](void* on_answer, GClosure*) { delete static_cast<Answer*>(on_answer); }, GConnectFlags{});
  // Without the window the question has lost its sense.
  if (parent)
    g_signal_connect_object(parent->frame(), "destroy", G_CALLBACK(+[](GtkWidget*, GtkDialog* dialog) {
                              // This takes the same path as the button, so the one who asked still
                              // gets an answer. The connection ends with the dialog, should that
                              // go first.
                              gtk_dialog_response(dialog, GTK_RESPONSE_CANCEL);
                            }),
                            dialog, GConnectFlags{});
  gtk_window_present(GTK_WINDOW(dialog));
}

Result<> GtkHost::open(const std::string& target) {
  return open_on_desktop(target, impl_->windows.options.environment);
}

void GtkHost::quit() {
  // Only makes run return. The windows stay until the host is destroyed.
  gtk_main_quit();
}

}  // namespace corvid::desktop
