#include "desktop/texts.h"

#include <cstdlib>

#include "base/text.h"

namespace corvid::desktop {
namespace {

// In the order of ErrorPage.
constexpr ErrorPageTexts error_pages[] = {
    // install_incomplete
    {{"Installation looks incomplete", "安装可能不完整", "安裝可能不完整"},
     {"The bundled corvid was not found. Common causes: an incomplete installer, files skipped while "
      "unzipping, or antivirus quarantine. Reinstall, or check the paths tried below.",
      "找不到随包分发的 "
      "corvid。常见原因：安装包不完整、解压时漏了文件、被杀毒软件隔离。请重新安装，或检查下方已尝试的路径。",
      "找不到隨附的 "
      "corvid。常見原因：安裝包不完整、解壓縮時漏了檔案、被防毒軟體隔離。請重新安裝，或檢查下方已嘗試的路徑"
      "。"}},
    // not_executable
    {{"corvid cannot run", "corvid 无法运行", "corvid 無法執行"},
     {"The bundled corvid is missing its execute permission, usually because of how the archive was "
      "extracted. Reinstall.",
      "内置的 corvid 缺少执行权限，通常是解压方式导致。请重新安装。",
      "內建的 corvid 缺少執行權限，通常是解壓縮方式造成。請重新安裝。"}},
    // spawn_failed
    {{"The service failed to start", "服务启动失败", "服務啟動失敗"},
     {"The system refused to start corvid; see the details below.", "系统拒绝启动 corvid，详情见下方。",
      "系統拒絕啟動 corvid，詳情見下方。"}},
    // port_in_use
    {{"Port already in use", "端口被占用", "連接埠已被佔用"},
     {"The listening port is taken by another process. Close it and retry; if it is another corvid, quit "
      "that first, or change `port` in desktop.toml.",
      "监听端口已被其他进程占用。请关闭占用该端口的程序后重试；若占用者是另一个 corvid，请先退出它，或在 "
      "desktop.toml 中修改 port。",
      "監聽連接埠已被其他行程佔用。請關閉佔用該連接埠的程式後重試；若佔用者是另一個 corvid，請先結束它，或在 "
      "desktop.toml 中修改 port。"}},
    // port_permission
    {{"No permission for that port", "没有权限使用该端口", "沒有權限使用該連接埠"},
     {"Ports below 1024 require privileges. Use a port above 1024 in desktop.toml.",
      "1024 以下的端口需要特权。请在 desktop.toml 中改用 1024 以上的端口。",
      "1024 以下的連接埠需要特權。請在 desktop.toml 中改用 1024 以上的連接埠。"}},
    // port_foreign
    {{"Port taken by another program", "端口已被其他程序占用", "連接埠已被其他程式佔用"},
     {"The health check did not confirm corvid. The shell will not load a foreign page; free the port or "
      "change `port` in desktop.toml.",
      "健康检查没有确认到 corvid。桌面壳不会加载陌生页面；请释放该端口或修改 desktop.toml 中的 port。",
      "健康檢查沒有確認到 corvid。桌面殼不會載入陌生的頁面；請釋放該連接埠或修改 desktop.toml 中的 port。"}},
    // assets_missing
    {{"Frontend assets missing", "前端资源缺失", "前端資源缺失"},
     {"corvid started but the bundled UI is empty. Rebuild the package: run `npm run build`, then compile "
      "corvid.",
      "corvid 已启动，但内置 UI 为空。请重新构建安装包：先执行 `npm run build`，再编译 corvid。",
      "corvid 已啟動，但內建 UI 是空的。請重新建置安裝包：先執行 `npm run build`，再編譯 corvid。"}},
    // stopped
    {{"Corvid stopped", "Corvid 已停止", "Corvid 已停止"},
     {"The corvid process exited unexpectedly; the end of the log is below.",
      "corvid 进程异常退出，日志末尾见下方。", "corvid 行程異常結束，日誌末尾見下方。"}},
    // not_ready
    {{"The service did not become ready in time", "服务没有按时就绪", "服務沒有準時就緒"},
     {"20 seconds passed without a listening socket and health check; the end of the log is below.",
      "等待 20 秒仍未完成监听和健康检查，日志末尾见下方。",
      "等待 20 秒仍未完成監聽和健康檢查，日誌末尾見下方。"}},
    // page_load_timeout
    {{"Page load timed out", "页面加载超时", "頁面載入逾時"},
     {"corvid was ready, but the main window did not finish loading within 15 seconds. Retry, or check the "
      "log.",
      "corvid 已就绪，但主窗口在 15 秒内没有加载完成。请重试，或查看日志。",
      "corvid 已就緒，但主視窗在 15 秒內沒有載入完成。請重試，或查看日誌。"}},
};

constexpr Text one_session{"1 session is still running. Quitting will interrupt it.",
                           "1 个会话正在运行，退出会中断它。", "1 個工作階段正在執行，結束會中斷它。"};
constexpr Text several_sessions{"{} sessions are still running. Quitting will interrupt them.",
                                "{} 个会话正在运行，退出会中断它们。",
                                "{} 個工作階段正在執行，結束會中斷它們。"};
constexpr Text one_terminal{"A program is still running in a terminal. Quitting will end it.",
                            "有 1 个终端中的程序正在运行，退出会终止它。",
                            "有 1 個終端機中的程式正在執行，結束會終止它。"};
constexpr Text several_terminals{"Programs are still running in {} terminals. Quitting will end them.",
                                 "有 {} 个终端中的程序正在运行，退出会终止它们。",
                                 "有 {} 個終端機中的程式正在執行，結束會終止它們。"};

std::string running_text(const Text& one, const Text& several, Language language, size_t count) {
  return count == 1 ? std::string(one.in(language)) : several.fill(language, count);
}

}  // namespace

Language language_from_tag(std::string_view tag) {
  const std::string lower = to_lower_ascii(tag);
  for (const char* traditional : {"zh-tw", "zh-hk", "zh-hant"})
    if (lower.starts_with(traditional)) return Language::traditional_chinese;
  return lower.starts_with("zh") ? Language::simplified_chinese : Language::english;
}

std::string system_language_tag() {
  for (const char* name : {"LANGUAGE", "LC_ALL", "LC_MESSAGES", "LANG"}) {
    const char* value = std::getenv(name);
    if (!value || !*value) continue;
    std::string_view tag = value;
    tag = tag.substr(0, tag.find_first_of(":.@"));  // LANGUAGE is a list
    return tag == "C" || tag == "POSIX" ? "" : replace_all(std::string(tag), "_", "-");
  }
  return "";
}

const ErrorPageTexts& error_page_texts(ErrorPage page) {
  return error_pages[static_cast<size_t>(page)];
}

std::string sessions_running_text(Language language, size_t count) {
  return running_text(one_session, several_sessions, language, count);
}

std::string terminals_running_text(Language language, size_t count) {
  return running_text(one_terminal, several_terminals, language, count);
}

}  // namespace corvid::desktop
