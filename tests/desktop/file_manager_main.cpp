// A small file manager: a window in the corner, out of which the file that it is given can be dragged.
#include <gtk/gtk.h>

namespace {

const char* file_path;

void give_address(GtkWidget*, GdkDragContext*, GtkSelectionData* data) {
  char* addresses[]{g_filename_to_uri(file_path, nullptr, nullptr), nullptr};
  gtk_selection_data_set_uris(data, addresses);
  g_free(addresses[0]);
}

}  // namespace

int main(int argument_count, char** arguments) {
  gtk_init(&argument_count, &arguments);
  file_path = arguments[1];
  GtkWidget* window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
  gtk_window_set_title(GTK_WINDOW(window), "File manager");
  gtk_window_set_accept_focus(GTK_WINDOW(window), FALSE);
  gtk_window_set_default_size(GTK_WINDOW(window), 100, 60);
  GtkWidget* file = gtk_event_box_new();
  gtk_container_add(GTK_CONTAINER(window), file);
  gtk_drag_source_set(file, GDK_BUTTON1_MASK, nullptr, 0, GDK_ACTION_COPY);
  gtk_drag_source_add_uri_targets(file);
  g_signal_connect(file, "drag-data-get", G_CALLBACK(give_address), nullptr);
  gtk_window_move(GTK_WINDOW(window), 0, 0);
  gtk_widget_show_all(window);
  gtk_main();
}
