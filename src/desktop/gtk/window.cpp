/*
 * Puts a WebKitGTK page into a GTK window and keeps the two together until the window goes. A
 * window takes the spare view, a fresh one or one related to its opener, then connects signals
 * that carry the window as their data. From there loading, crashes, keys, dialogs and closing
 * arrive as signals and end in its private methods. Windows owns the windows by label, so closing
 * one means erasing it from that map, and it holds the zoom and the spare view that they share. A
 * window without an opener needs a call to load before run has an effect.
 */
#include "desktop/gtk/window.h"

#ifdef GDK_WINDOWING_WAYLAND
#include <gdk/gdkwayland.h>
#endif

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "base/text.h"
#include "os/file.h"

// The data lies between the two symbols of a pair, so its length is the difference of their
// addresses and no terminating zero is needed.
extern "C" const char corvid_first_page[], corvid_first_page_end[], corvid_icon[], corvid_icon_end[];

namespace corvid::desktop {
namespace {

// Callbacks that may outlive the window look it up under this key, and find null once the
// destructor has cleared it.
constexpr const char* window_key = "window";  // a page's own, while it has one
constexpr const char* first_page_color = "#0e2925";
// They bound what is read from the zoom file as well as what the keys ask for.
constexpr double least_zoom = 0.3, most_zoom = 5;

}  // namespace

// Gives null if the picture can't be decoded, as no error is asked for. The picture keeps its
// proportions within a square of the given size.
Owned<GdkPixbuf> read_icon(int size) {
  // The stream only borrows the bytes, which is why it gets no function to free them.
  const Owned<GInputStream> bytes(
      g_memory_input_stream_new_from_data(corvid_icon, corvid_icon_end - corvid_icon, nullptr));
  return Owned<GdkPixbuf>(
      gdk_pixbuf_new_from_stream_at_scale(bytes.get(), size, size, TRUE, nullptr, nullptr));
}

// With an opener, WebKit itself loads the page into the related view, so has_page_ is true from
// the start. Otherwise it stays false until load.
Window::Window(Windows& all, WindowOptions options, WebKitWebView* opener)
    : all_(all),
      options_(std::move(options)),
      frame_(gtk_window_new(GTK_WINDOW_TOPLEVEL)),
      shares_process_(opener),
      has_page_(opener) {
  if (opener) {
    // It shares its opener's process, settings and first script.
    view_ = WEBKIT_WEB_VIEW(g_object_new(page_type(), "related-view", opener, nullptr));
  } else {
    // The process of the spare is already started, which saves the next page that wait. The first
    // page takes a fresh view and leaves the spare to the one after it.
    view_ = all_.spare && !shows_first_page() ? all_.spare.get() : all_.make_view();
    const auto script =
        webkit_user_script_new(options_.first_script.c_str(), WEBKIT_USER_CONTENT_INJECT_TOP_FRAME,
                               WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, nullptr, nullptr);
    // The manager keeps its own reference to the script, so ours can be given back at once.
    webkit_user_content_manager_add_script(webkit_web_view_get_user_content_manager(view_), script);
    webkit_user_script_unref(script);
  }
  if (!shows_first_page()) webkit_web_view_set_zoom_level(view_, all_.zoom);
  const auto [width, height] = options_.size;
  gtk_window_set_title(frame(), "Corvid");
  gtk_window_set_default_size(frame(), width, height);
  gtk_window_set_position(frame(), GTK_WIN_POS_CENTER);
  gtk_window_set_resizable(frame(), options_.resizable);
  // GTK fits a window that can't be resized to what its content requests, whatever its default
  // size. So such a window requests its full size, and a resizable one only its smallest, if it
  // has one.
  if (const auto smallest = options_.resizable ? options_.smallest : options_.size)
    gtk_widget_set_size_request(GTK_WIDGET(view_), smallest->width, smallest->height);
  GtkWidget* layers = gtk_overlay_new();
  gtk_container_add(GTK_CONTAINER(layers), GTK_WIDGET(view_));
  // Only after the container holds a reference of its own may the spare's be given back, or the
  // view would end here. The empty spare lets prepare_view make another.
  if (view_ == all_.spare.get()) all_.spare.reset();
  gtk_container_add(GTK_CONTAINER(frame_), layers);
  gtk_widget_show_all(layers);
  // So that a page which loads before it is seen already knows its size. Others would lose the one that their
  // opener has asked for.
  GtkAllocation area{.x = 0, .y = 0, .width = width, .height = height};
  if (!opener) gtk_widget_size_allocate(GTK_WIDGET(view_), &area);
  // The plain address is stored here and in the signals, so the window must not move in memory
  // while it lives.
  g_object_set_data(G_OBJECT(view_), window_key, this);
  connect_frame();
  connect_view();
  // This needs the finished layers, for it puts the emblem on the overlay inside the frame.
  if (shows_first_page()) serve_first_page();
}

// The handlers go before the widgets, since destroying the frame emits signals that would
// otherwise reach a window which is half gone.
Window::~Window() {
  g_object_set_data(G_OBJECT(view_), window_key, nullptr);
  g_signal_handlers_disconnect_by_data(frame_, this);
  g_signal_handlers_disconnect_by_data(view_, this);
  if (shows_first_page())
    g_signal_handlers_disconnect_by_data(webkit_web_view_get_user_content_manager(view_), this);
  // let_go may end the process of the view, which would take the opener's page along if the two
  // share it. It also has to come before the frame is destroyed, because it takes the view out of
  // it.
  if (has_page_ && !shares_process_) all_.let_go(view_);
  gtk_widget_destroy(frame_);
}

void Window::connect_frame() {
  g_signal_connect(frame_, "delete-event", G_CALLBACK(+[](GtkWidget*, GdkEvent*, Window* window) -> gboolean {
                     window->close();
                     // TRUE keeps GTK from destroying the frame by itself. That is left to the
                     // destructor, if on_close agrees.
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
  g_signal_connect(view_, "web-process-terminated",
                   G_CALLBACK(+[](WebKitWebView*, WebKitWebProcessTerminationReason, Window* window) {
                     window->recover();
                   }),
                   this);
  g_signal_connect(
      view_, "create", G_CALLBACK(+[](WebKitWebView*, WebKitNavigationAction* action, Window* window) {
        // WebKit continues the new page in the view that it gets here, and opens nothing if it
        // gets null.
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
                       // An empty title leaves the one before, which is "Corvid" at first.
                       if (title && *title) gtk_window_set_title(window->frame(), title);
                     }),
                     this);
}

/// The page stays the one in it, and is the only one whose buttons we hear.
void Window::serve_first_page() {
  WebKitUserContentManager* content = webkit_web_view_get_user_content_manager(view_);
  // The handler is connected before the name is registered, so that no message can come in between
  // unheard. The detail after the colons must be the registered name.
  g_signal_connect(content, "script-message-with-reply-received::desktop_action",
                   G_CALLBACK(+[](WebKitUserContentManager*, JSCValue* message,
                                  WebKitScriptMessageReply* reply, Window* window) -> gboolean {
                     window->answer_action(message, reply);
                     return TRUE;
                   }),
                   this);
  webkit_user_content_manager_register_script_message_handler_with_reply(content, "desktop_action", nullptr);
  g_signal_connect(view_, "decide-policy",
                   G_CALLBACK(+[](WebKitWebView*, WebKitPolicyDecision* decision,
                                  WebKitPolicyDecisionType type, Window*) -> gboolean {
                     // Decisions about new windows and responses are left to the library.
                     if (type != WEBKIT_POLICY_DECISION_TYPE_NAVIGATION_ACTION) return FALSE;
                     WebKitNavigationAction* action = webkit_navigation_policy_decision_get_navigation_action(
                         WEBKIT_NAVIGATION_POLICY_DECISION(decision));
                     const std::string_view url =
                         webkit_uri_request_get_uri(webkit_navigation_action_get_request(action));
                     // The page is loaded without a base address and so counts as about:blank.
                     // That one passes, while a link to another address is ignored.
                     if (url == "about:blank") return FALSE;
                     webkit_policy_decision_ignore(decision);
                     return TRUE;
                   }),
                   this);
  g_signal_connect(view_, "context-menu", G_CALLBACK(gtk_true), this);
  // What is seen until the page is painted.
  const Owned<GtkCssProvider> style(gtk_css_provider_new());
  gtk_css_provider_load_from_data(
      style.get(), fmt::format("window {{ background: {} }}", first_page_color).c_str(), -1, nullptr);
  // The provider applies to this frame alone, and the style context keeps its own reference to it.
  gtk_style_context_add_provider(gtk_widget_get_style_context(frame_), GTK_STYLE_PROVIDER(style.get()),
                                 GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);
  GdkRGBA color;
  gdk_rgba_parse(&color, first_page_color);
  // The view gets the colour of the window around it, so that no other colour flashes up before
  // the page paints.
  webkit_web_view_set_background_color(view_, &color);
  const Owned<GdkPixbuf> icon = read_icon(64);
  emblem_ = gtk_image_new_from_pixbuf(icon.get());
  gtk_overlay_add_overlay(GTK_OVERLAY(gtk_bin_get_child(GTK_BIN(frame_))), emblem_);
  // The constructor has already shown the layers, so what is added later must be shown by itself.
  gtk_widget_show(emblem_);
}

void Window::load() {
  // From here on run reaches the page, and the destructor hands the view to let_go.
  has_page_ = true;
  if (!shows_first_page()) return webkit_web_view_load_uri(view_, options_.url.c_str());
  // The copy adds the terminating zero that the library needs.
  const std::string page(corvid_first_page, corvid_first_page_end);
  webkit_web_view_load_html(view_, page.c_str(), nullptr);
}

/// People go on where they were, unless it is that place which breaks the page each time.
void Window::recover() {
  // One that never stood would only break again.
  if (!std::exchange(stands_, false)) return;
  // Both times are in microseconds of a clock that doesn't jump when the time of day is set.
  const bool broke_at_once = g_get_monotonic_time() - stands_since_ < 10 * G_USEC_PER_SEC;
  // If a page breaks 4, 3 and 5 seconds after its loads, the count goes 1, 2, 3. The first two
  // times it returns to its last address, the third time to the one from its options. A page that
  // lasted 10 seconds or more sets the count back to 0.
  breaks_in_a_row_ = broke_at_once ? breaks_in_a_row_ + 1 : 0;
  const char* last = webkit_web_view_get_uri(view_);
  if (shows_first_page() || breaks_in_a_row_ > 2 || !last) return load();
  // The view owns the address and may replace it as the load begins, hence the copy.
  webkit_web_view_load_uri(view_, std::string(last).c_str());
}

void Window::show(const std::string& activation) {
  if (!activation.empty()) {
#ifdef GDK_WINDOWING_WAYLAND
    GdkDisplay* display = gtk_widget_get_display(frame_);
    if (GDK_IS_WAYLAND_DISPLAY(display))
      gdk_wayland_display_set_startup_notification_id(display, activation.c_str());
#endif
    // The token has to be set before the window is presented, as presenting is what uses it.
    gtk_window_set_startup_id(frame(), activation.c_str());
  }
  gtk_window_present(frame());
}

bool Window::in_use() const {
  // There is no GdkWindow before the frame is realized, so null means that it was not shown yet.
  GdkWindow* window = gtk_widget_get_window(frame_);
  return gtk_widget_get_visible(frame_) && window &&
         (gdk_window_get_state(window) & GDK_WINDOW_STATE_ICONIFIED) == 0 && gtk_window_is_active(frame()) &&
         questions_ == 0;
}

// on_done gets the view as its source and null as its data, so it has to find its window through
// window_key. If there is no page, it isn't called at all.
void Window::run(const std::string& script, GAsyncReadyCallback on_done) {
  if (!has_page_) return;  // the library would start a process for it
  webkit_web_view_evaluate_javascript(view_, script.data(), static_cast<gssize>(script.size()), nullptr,
                                      nullptr, nullptr, on_done, nullptr);
}

// on_close may itself destroy this window, so all that is needed afterwards is copied first. The
// erase then finds nothing, which does no harm.
void Window::close() {
  const auto on_close = options_.on_close;
  Windows& all = all_;
  const std::string label = options_.label;
  if (!on_close || on_close()) all.by_label.erase(label);
}

bool Window::take_key(const GdkEventKey& event) {
  // The mask leaves out Caps Lock and Num Lock, which would otherwise spoil the comparisons.
  const guint modifiers = event.state & gtk_accelerator_get_default_mod_mask();
  // Shift is disregarded because many keyboards need it for the plus sign. Control with Shift
  // counts as control, Control with Alt doesn't.
  const bool control = (modifiers & ~GDK_SHIFT_MASK) == GDK_CONTROL_MASK;
  if (shows_first_page()) return false;
  // Zoom steps multiply: two up from 1 give 1.21, and two down lead back to about 1.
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
  // At the commit the new document has replaced the old one, so the script runs in the right page,
  // and again after each further navigation.
  if (event == WEBKIT_LOAD_COMMITTED && !options_.page_script.empty()) run(options_.page_script);
  // A load that has failed is finished too.
  if (event != WEBKIT_LOAD_FINISHED || load_failed_) return;
  stands_ = true;
  // recover measures from here how long the page has lasted.
  stands_since_ = g_get_monotonic_time();
  if (emblem_) gtk_widget_destroy(std::exchange(emblem_, nullptr));
  // The callback comes last, since the window may be gone when it returns.
  if (const auto on_loaded = options_.on_loaded) on_loaded();
}

WebKitWebView* Window::open_further(const char* url) {
  auto wanted = options_.on_new_window ? options_.on_new_window(url) : std::nullopt;
  // The new window stays hidden until its page is ready and show_further runs.
  return wanted ? all_.add(*std::move(wanted), view_).view() : nullptr;
}

/// Only now is it known which size the page has asked for.
void Window::show_further() {
  GdkRectangle wanted;
  webkit_window_properties_get_geometry(webkit_web_view_get_window_properties(view_), &wanted);
  // Both sides must be given: a wish for 400 by 0 leaves the default size.
  if (wanted.width > 0 && wanted.height > 0) gtk_window_resize(frame(), wanted.width, wanted.height);
  show("");
}

/// A page that waits for an answer runs no script. So it has its answer once it has run one.
void Window::wait_for_answer() {
  // A count rather than a flag, as a second dialog may open before the script of the first has
  // reported back.
  ++questions_;
  run(
      "0", +[](GObject* view, GAsyncResult*, void*) {
        if (auto* window = static_cast<Window*>(g_object_get_data(view, window_key))) --window->questions_;
      });
}

void Window::answer_action(JSCValue* message, WebKitScriptMessageReply* reply) const {
  const Owned<JSCValue> action(jsc_value_object_get_property(message, "action"));
  const std::unique_ptr<char, decltype(&g_free)> name(jsc_value_to_string(action.get()), g_free);
  const Owned<JSCValue> nothing(jsc_value_new_null(jsc_value_get_context(message)));
  // Our own reference keeps the reply alive while on_action runs, whatever that does to the
  // window.
  webkit_script_message_reply_ref(reply);
  // Success settles the page's promise with null, and a failure rejects it with the message of the
  // error.
  if (const auto done = all_.on_action(name.get()))
    webkit_script_message_reply_return_value(reply, nothing.get());
  else
    webkit_script_message_reply_return_error_message(reply, done.error().message.c_str());
  webkit_script_message_reply_unref(reply);
}

void Windows::read_zoom() {
  // The file holds thousandths as a whole number: 1100 becomes 1.1, and 9000 is cut to 5. Without
  // a readable number the zoom stays as it is.
  if (const auto thousandths = parse_unsigned(read_file(zoom_file).value_or("")))
    zoom = std::clamp(static_cast<double>(*thousandths) / 1000, least_zoom, most_zoom);
}

void Windows::set_zoom(double wanted) {
  zoom = std::clamp(wanted, least_zoom, most_zoom);
  // The file gets the rounded thousandths, so 1.21 is kept as 1210. If it can't be written, the
  // new zoom still holds for this run.
  for (const auto& [label, window] : by_label) webkit_web_view_set_zoom_level(window->view(), zoom);
  (void)write_file(zoom_file, std::to_string(std::lround(zoom * 1000)));
}

void Windows::let_go(WebKitWebView* view) {
  // Removal from the container drops the container's reference, so without this one the view would
  // end before its answer.
  g_object_ref(view);
  gtk_container_remove(GTK_CONTAINER(gtk_widget_get_parent(GTK_WIDGET(view))), GTK_WIDGET(view));
  // Soon enough for the page that takes its place, which may need what runs in the same process.
  leaving[view] = g_timeout_add(
      500,
      +[](void* view) -> gboolean {
        webkit_web_view_terminate_web_process(WEBKIT_WEB_VIEW(view));
        // The source must still exist when the answer removes it by its number.
        return G_SOURCE_CONTINUE;  // until the answer below, which is an error then
      },
      view);
  // A page that responds answers soon and is released without force. One that hangs is terminated
  // by the timer, and then the answer comes as an error, so both ways end in this callback.
  webkit_web_view_evaluate_javascript(
      view, "0", -1, nullptr, nullptr, nullptr,
      +[](GObject* view, GAsyncResult*, void* all) {
        // The entry was made before the script was started, so it is there to be taken out.
        const auto left = static_cast<Windows*>(all)->leaving.extract(WEBKIT_WEB_VIEW(view));
        g_source_remove(left.mapped());
        g_object_unref(view);
      },
      this);
}

}  // namespace corvid::desktop
