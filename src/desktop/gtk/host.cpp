#include "desktop/gtk/host.h"

#include "desktop/gtk/downloads.h"
#include "desktop/gtk/window.h"
#include "desktop/texts.h"
#include "os/file.h"
#include "os/path.h"
#include "os/process.h"
#include "os/process_tree.h"

namespace corvid::desktop {
namespace {

using namespace std::chrono_literals;

/// Has the main loop call a function once. What was attached first runs first.
void run_later(GSource* source, std::function<void()> step) {
  using Step = std::function<void()>;
  g_source_set_priority(source, G_PRIORITY_DEFAULT);
  g_source_set_callback(
      source,
      +[](void* step) -> gboolean {
        (*static_cast<Step*>(step))();
        return G_SOURCE_REMOVE;
      },
      new Step(std::move(step)), +[](void* step) { delete static_cast<Step*>(step); });
  g_source_attach(source, nullptr);
  g_source_unref(source);
}

/// People choose dark windows in a setting that GTK 3 doesn't read.
void follow_dark_style() {
  constexpr const char* schema_name = "org.gnome.desktop.interface";
  GSettingsSchemaSource* schemas = g_settings_schema_source_get_default();
  GSettingsSchema* schema = schemas ? g_settings_schema_source_lookup(schemas, schema_name, TRUE) : nullptr;
  if (!schema) return;
  const bool has_style = g_settings_schema_has_key(schema, "color-scheme");
  g_settings_schema_unref(schema);
  if (!has_style) return;
  const auto follow = +[](GSettings* desktop) {
    constexpr const char* dark = "gtk-application-prefer-dark-theme";
    GtkSettings* ours = gtk_settings_get_default();
    const std::unique_ptr<char, decltype(&g_free)> style(g_settings_get_string(desktop, "color-scheme"),
                                                         g_free);
    if (style.get() == std::string_view("prefer-dark"))
      g_object_set(ours, dark, TRUE, nullptr);
    else
      gtk_settings_reset_property(ours, dark);
  };
  GSettings* desktop = g_settings_new(schema_name);  // for as long as we run
  g_signal_connect(desktop, "changed::color-scheme", G_CALLBACK(follow), nullptr);
  follow(desktop);
}

Owned<WebKitSettings> make_settings() {
  return Owned<WebKitSettings>(webkit_settings_new_with_settings(
      // With some drivers windows would stay white.
      "hardware-acceleration-policy", WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER, "enable-webgl", FALSE,
      "javascript-can-open-windows-automatically", TRUE, "enable-page-cache", FALSE, nullptr));
}

Owned<WebKitWebContext> make_context(const std::string& data_directory) {
  const std::string folder = join_path(data_directory, "pages");
  const Owned<WebKitWebsiteDataManager> data(
      webkit_website_data_manager_new("base-data-directory", folder.c_str(), "base-cache-directory",
                                      join_path(folder, "cache").c_str(), nullptr));
  // All that pages need comes from this machine.
  webkit_website_data_manager_set_network_proxy_settings(data.get(), WEBKIT_NETWORK_PROXY_MODE_NO_PROXY,
                                                         nullptr);
  (void)create_folders(folder, secret_folder_mode);
  webkit_cookie_manager_set_persistent_storage(webkit_website_data_manager_get_cookie_manager(data.get()),
                                               join_path(folder, "cookies").c_str(),
                                               WEBKIT_COOKIE_PERSISTENT_STORAGE_SQLITE);
  Owned<WebKitWebContext> context(webkit_web_context_new_with_website_data_manager(data.get()));
  // By itself the library goes by the locale, which may be "C", or not be installed.
  const std::string language = system_language_tag();
  const char* const languages[]{language.empty() ? "en-US" : language.c_str(), nullptr};
  webkit_web_context_set_preferred_languages(context.get(), languages);
  return context;
}

}  // namespace

struct GtkHost::Impl {
  Environment environment;
  Windows windows;
  std::string activation = {};
};

GtkHost::GtkHost(std::unique_ptr<Impl> impl) : impl_(std::move(impl)) {}
GtkHost::~GtkHost() = default;

Result<std::unique_ptr<GtkHost>> GtkHost::connect(GtkHostOptions options) {
  // Otherwise it would draw pages with the graphics card all the same, once they are painted.
  g_setenv("WEBKIT_DISABLE_DMABUF_RENDERER", "1", TRUE);
  g_set_prgname(options.identifier.c_str());
  g_set_application_name("Corvid");
  if (!gtk_init_check(nullptr, nullptr)) return fail("There is no display to show a window on");
  follow_dark_style();
  gtk_window_set_default_icon(read_icon(192).get());
  auto context = make_context(options.data_directory);
  keep_downloads(context.get());
  std::unique_ptr<GtkHost> host(new GtkHost(
      std::make_unique<Impl>(Impl{.environment = std::move(options.environment),
                                  .windows = {.on_action = std::move(options.on_action),
                                              .settings = make_settings(),
                                              .context = std::move(context),
                                              .zoom_file = join_path(options.data_directory, "zoom")}})));
  host->impl_->windows.read_zoom();
  return host;
}

void GtkHost::run() {
  gtk_main();
  // By themselves some would take ten seconds, even for a page that has nothing left to do.
  kill_children("WebKitWebProcess");
}

void GtkHost::take_activation(const std::string& token) {
  impl_->activation = token;
}

void GtkHost::post(std::function<void()> step) {
  run_later(g_idle_source_new(), std::move(step));
}

void GtkHost::after(std::chrono::nanoseconds delay, std::function<void()> step) {
  const auto wait = std::chrono::ceil<std::chrono::milliseconds>(delay).count();
  run_later(g_timeout_source_new(static_cast<guint>(wait)), std::move(step));
}

Result<> GtkHost::open_window(WindowOptions options) {
  const bool visible = options.visible;
  const std::string label = options.label;
  Window& window = impl_->windows.add(std::move(options));
  if (window.shows_first_page()) {
    impl_->windows.prepare_view();
    // Mostly the console is there before anybody could read the first page, and sooner if it needn't share
    // the processor.
    after(300ms, [this, label] {
      if (Window* opened = impl_->windows.find(label)) opened->load();
    });
  } else {
    window.load();
  }
  if (visible) window.show("");
  return {};
}

std::vector<std::string> GtkHost::windows() const {
  std::vector<std::string> labels;
  for (const auto& [label, window] : impl_->windows.by_label) labels.push_back(label);
  return labels;
}

void GtkHost::show_window(const std::string& label) {
  if (Window* window = impl_->windows.find(label)) window->show(std::exchange(impl_->activation, {}));
}

void GtkHost::destroy_window(const std::string& label) {
  impl_->windows.by_label.erase(label);
}

bool GtkHost::in_use(const std::string& label) const {
  const Window* window = impl_->windows.find(label);
  return window && window->in_use();
}

void GtkHost::run_script(const std::string& label, const std::string& script) {
  if (Window* window = impl_->windows.find(label)) window->run(script);
}

void GtkHost::ask(Question question, std::function<void(bool)> on_answer) {
  using Answer = std::function<void(bool)>;
  const Window* parent = impl_->windows.find("main");
  GtkWidget* dialog =
      gtk_message_dialog_new(parent ? parent->frame() : nullptr, GTK_DIALOG_MODAL, GTK_MESSAGE_WARNING,
                             GTK_BUTTONS_NONE, "%s", question.text.c_str());
  gtk_window_set_title(GTK_WINDOW(dialog), question.title.c_str());
  gtk_dialog_add_button(GTK_DIALOG(dialog), question.cancel.c_str(), GTK_RESPONSE_CANCEL);
  gtk_dialog_add_button(GTK_DIALOG(dialog), question.confirm.c_str(), GTK_RESPONSE_OK);
  gtk_dialog_set_default_response(GTK_DIALOG(dialog), GTK_RESPONSE_OK);
  g_signal_connect_data(
      dialog, "response", G_CALLBACK(+[](GtkWidget* dialog, int response, Answer* on_answer) {
        const Answer answer = *on_answer;
        gtk_widget_destroy(dialog);
        answer(response == GTK_RESPONSE_OK);
      }),
      new Answer(std::move(on_answer)),
      +[](void* on_answer, GClosure*) { delete static_cast<Answer*>(on_answer); }, GConnectFlags{});
  // Without the window the question has lost its sense.
  if (parent)
    g_signal_connect_object(parent->frame(), "destroy", G_CALLBACK(+[](GtkWidget*, GtkDialog* dialog) {
                              gtk_dialog_response(dialog, GTK_RESPONSE_CANCEL);
                            }),
                            dialog, GConnectFlags{});
  gtk_window_present(GTK_WINDOW(dialog));
}

Result<> GtkHost::open(const std::string& target) {
  return open_on_desktop(target, impl_->environment);
}

void GtkHost::quit() {
  gtk_main_quit();
}

}  // namespace corvid::desktop
