// Files and folders that are dropped into a folder of the project.
#include <unordered_set>

#include "base/parallel.h"
#include "base/text.h"
#include "core/agent/live_sessions.h"
#include "core/files/rules.h"
#include "core/files/upload.h"
#include "http/multipart.h"
#include "os/file.h"
#include "os/path.h"
#include "server/routes/files.h"

namespace corvid::server {
namespace {

constexpr size_t largest_upload = 100 << 20;

struct CheckBody {
  std::vector<std::string> file_names;
  std::vector<std::string> paths;
  static const FieldList fields;
};
constexpr Field check_body_fields[]{
    field<&CheckBody::file_names>("fileNames", Presence::defaulted),
    field<&CheckBody::paths>("paths", Presence::defaulted),
};
constexpr FieldList CheckBody::fields = check_body_fields;

struct UploadError {
  std::string name;
  std::string error;
  static const FieldList fields;
};
constexpr Field upload_error_fields[]{field<&UploadError::name>("name"), field<&UploadError::error>("error")};
constexpr FieldList UploadError::fields = upload_error_fields;

struct UploadOutcome {
  std::vector<std::string> uploaded;  // full paths
  std::vector<std::string> skipped;
  std::vector<UploadError> errors;
  static const FieldList fields;
};
constexpr Field upload_outcome_fields[]{field<&UploadOutcome::uploaded>("uploaded"),
                                        field<&UploadOutcome::skipped>("skipped"),
                                        field<&UploadOutcome::errors>("errors")};
constexpr FieldList UploadOutcome::fields = upload_outcome_fields;

struct UploadedFile {
  std::string path;  // from the folder
  std::string_view content;
};

std::optional<http::Response> refuse_target(const AppState& state, const std::string& folder) {
  if (!path_within_allowed_roots(state.workspace_roots, folder)) return access_denied();
  // A `config` there names programs that git runs.
  if (const auto allowed = refuse_git_in_path(absolute_normalized_path(folder)); !allowed)
    return json_error_response(400, allowed.error().message);
  const auto info = file_info(folder);
  if (!info) return json_error_response(404, "Upload directory not found");
  if (info->kind != FileKind::folder) return json_error_response(400, "Upload target is not a directory");
  return std::nullopt;
}

// The files of the form under the paths that it gives them. One that broke off is an error of its own.
Result<std::vector<UploadedFile>, http::Response> read_files(const http::Request& request,
                                                             UploadOutcome& outcome) {
  auto form = http::read_form(request);
  if (!form) return std::unexpected(json_error_response(form.error().status, form.error().text));
  std::vector<UploadedFile> files;
  std::vector<std::string> paths;
  size_t total = 0;
  for (http::FormPart& part : *form) {
    if (part.name == "paths") {
      if (part.cut_off) return std::unexpected(json_error_response(400, "The form breaks off in a path"));
      std::string_view path = part.content;
      skip_prefix(path, byte_order_mark);
      paths.push_back(to_utf8(path));
    } else if (part.file_name && part.cut_off) {
      outcome.errors.push_back({to_utf8(*part.file_name), "The form breaks off in this file"});
    } else if (part.file_name) {
      total += part.content.size();
      files.push_back({to_utf8(*part.file_name), part.content});
    }
  }
  if (total > largest_upload)
    return std::unexpected(json_error_response(413, "Uploads must total 100MB or less"));
  if (!paths.empty() && paths.size() != files.size())
    return std::unexpected(json_error_response(400, "paths must name each file"));
  for (size_t i = 0; i < paths.size(); ++i) files[i].path = std::move(paths[i]);
  return files;
}

}  // namespace

http::Response check_upload(AppState& state, http::Request& request, const std::string& path,
                            const FileRequestQuery&) {
  if (auto refused = refuse_target(state, path)) return *std::move(refused);
  const auto body = TRY_OR_ANSWER(read_file_body<CheckBody>(request));
  const auto& names = body.paths.empty() ? body.file_names : body.paths;
  if (const auto valid = validate_upload_paths(names); !valid)
    return json_error_response(400, valid.error().message);
  return json_response(check_upload_conflicts(path, names));
}

http::Response upload_files(AppState& state, http::Request& request, const std::string& path,
                            const FileRequestQuery& query) {
  if (auto refused = refuse_target(state, path)) return *std::move(refused);
  UploadOutcome outcome;
  const auto files = TRY_OR_ANSWER(read_files(request, outcome));
  std::vector<std::string> names;
  for (const UploadedFile& file : files) names.push_back(file.path);
  if (const auto valid = validate_upload_paths(names); !valid && !(names.empty() && !outcome.errors.empty()))
    return json_error_response(400, valid.error().message);
  const UploadConflicts found = check_upload_conflicts(path, names);
  const std::string policy = query.conflict.value_or("error");
  if (policy == "error" && !found.conflicts.empty()) {
    const Json report = to_json(found);
    return detailed_error_response(409, {{"error", "One or more files already exist"},
                                         {"conflicts", report.at("conflicts")},
                                         {"nonReplaceable", report.at("nonReplaceable")}});
  }
  const std::unordered_set<std::string> there(found.conflicts.begin(), found.conflicts.end());
  const std::vector<std::string> new_folders = missing_folders(path, names);
  // Each file waits for the disk: together they wait little longer than one.
  std::vector<std::optional<Result<std::string>>> written(files.size());
  for_each_in_parallel(files.size(), [&](size_t i) {
    const bool exists = there.contains(files[i].path);
    if (exists && policy == "skip") return;
    const auto existing = exists ? Existing::replaced : Existing::kept;
    written[i] = write_upload_file(path, files[i].path, files[i].content, existing, request.gone);
  });
  for (size_t i = 0; i < files.size(); ++i) {
    if (!written[i])
      outcome.skipped.push_back(files[i].path);
    else if (const auto& result = *written[i])
      outcome.uploaded.push_back(to_utf8(*result));
    else
      outcome.errors.push_back({files[i].path, result.error().message});
  }
  // Those that no file has come into go again: only an empty folder can be removed.
  if (!outcome.errors.empty())
    for (const std::string& folder : new_folders) (void)remove_folder(folder);
  state.sessions->equipment_news().look();
  return json_response(outcome);
}

}  // namespace corvid::server
