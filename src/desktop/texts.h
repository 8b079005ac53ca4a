// What the window program says, in the three languages that it speaks.
#pragma once

#include <fmt/format.h>

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

namespace corvid::desktop {

enum class Language : uint8_t { english, simplified_chinese, traditional_chinese };

/// By a tag such as "zh-TW"; English for all that it doesn't know.
Language language_from_tag(std::string_view tag);
/// Of the system, as a tag: "zh-TW" for "zh_TW.UTF-8"; empty when none is set.
std::string system_language_tag();

/// One text in each language, with {} for what is filled in.
struct Text {
  std::array<std::string_view, 3> variants;

  std::string_view in(Language language) const { return variants[static_cast<size_t>(language)]; }
  template <class... Args>
  std::string fill(Language language, const Args&... args) const {
    return fmt::format(fmt::runtime(in(language)), args...);
  }
};

/// Why a page with an error stands in the window.
enum class ErrorPage : uint8_t {
  install_incomplete,
  not_executable,
  spawn_failed,
  port_in_use,
  port_permission,
  port_foreign,
  assets_missing,
  stopped,
  not_ready,
  page_load_timeout,
};

struct ErrorPageTexts {
  Text title, body;
};
const ErrorPageTexts& error_page_texts(ErrorPage page);

std::string sessions_running_text(Language language, size_t count);
std::string terminals_running_text(Language language, size_t count);

namespace texts {

// The state of the server.
inline constexpr Text starting{"Starting Corvid…", "正在启动 Corvid…", "正在啟動 Corvid…"};
inline constexpr Text running{"Running · {}", "运行中 · {}", "執行中 · {}"};
inline constexpr Text restarting{"Crashed; restarting in {}s", "异常退出，{} 秒后重启",
                                 "異常結束，{} 秒後重新啟動"};
inline constexpr Text exited{"corvid exited", "corvid 已退出", "corvid 已結束"};
inline constexpr Text exited_with{"corvid exited: {}", "corvid 已退出：{}", "corvid 已結束：{}"};

// Why it can't be used.
inline constexpr Text not_found{"corvid executable not found. Tried:\n  - {}",
                                "未找到 corvid 可执行文件。已尝试：\n  - {}",
                                "找不到 corvid 執行檔。已嘗試：\n  - {}"};
inline constexpr Text start_failed{"Cannot start {}: {}", "启动 {} 失败：{}", "啟動 {} 失敗：{}"};
inline constexpr Text log_open_failed{"Cannot open the log {}: {}", "打开日志 {} 失败：{}",
                                      "開啟日誌 {} 失敗：{}"};
inline constexpr Text listen_failed{
    "Cannot listen on {} ({}). Free the port, or change `port` in desktop.toml and retry.",
    "无法监听 {}（{}）。请释放该端口，或修改 desktop.toml 中的 port 后重试。",
    "無法監聽 {}（{}）。請釋放該連接埠，或修改 desktop.toml 中的 port 後重試。"};
inline constexpr Text empty_console{"corvid is listening on {} but the bundled UI has 0 files.",
                                    "corvid 已在 {} 监听，但内置 UI 文件数为 0。",
                                    "corvid 已在 {} 監聽，但內建 UI 檔案數為 0。"};
inline constexpr Text invalid_address{"Invalid listen address: {}", "监听地址非法：{}", "監聽位址無效：{}"};
inline constexpr Text bad_health{"Health endpoint returned a non-200 response: {}", "健康接口返回非 200：{}",
                                 "健康檢查介面回傳非 200：{}"};
inline constexpr Text foreign_program{"The port is held by another program (health response is not corvid)",
                                      "端口由其他程序占用（健康响应不是 corvid）",
                                      "連接埠由其他程式佔用（健康回應不是 corvid）"};
inline constexpr Text never_listened{"Did not receive the listening event", "未收到 listening 事件",
                                     "未收到 listening 事件"};
inline constexpr Text never_healthy{"Timed out waiting for the health check", "等待健康检查超时",
                                    "等待健康檢查逾時"};
inline constexpr Text after_seconds{"{} ({}s).", "{}（{} 秒）。", "{}（{} 秒）。"};
inline constexpr Text console_timeout{"The main window did not finish loading within {} seconds.",
                                      "主窗口在启动期限（{} 秒）内没有加载完成。",
                                      "主視窗在啟動期限（{} 秒）內沒有載入完成。"};
inline constexpr Text window_failed{"Cannot create the main window: {}", "创建主窗口失败：{}",
                                    "建立主視窗失敗：{}"};

// Its log.
inline constexpr Text log_prefix{"Log: ", "日志：", "日誌："};
inline constexpr Text log_end{"—— end of log ——", "—— 日志末尾 ——", "—— 日誌末尾 ——"};
inline constexpr Text log_create_failed{"Cannot create the log: {}", "创建日志失败：{}", "建立日誌失敗：{}"};
inline constexpr Text open_failed{"Cannot open {}: {}", "打开 {} 失败：{}", "開啟 {} 失敗：{}"};

// The first page, and its buttons.
inline constexpr Text startup_failed{"Startup failed", "启动失败", "啟動失敗"};
inline constexpr Text no_data_directory{"Cannot resolve the app data directory: {}",
                                        "无法解析应用数据目录：{}", "無法解析應用程式資料目錄：{}"};
inline constexpr Text data_directory_failed{"Cannot create the data directory {}: {}",
                                            "创建数据目录 {} 失败：{}", "建立資料目錄 {} 失敗：{}"};
inline constexpr Text retry{"Retry", "重试", "重試"};
inline constexpr Text open_log{"Open log", "打开日志", "開啟日誌"};
inline constexpr Text quit{"Quit", "退出", "結束"};
inline constexpr Text cancel{"Cancel", "取消", "取消"};
inline constexpr Text quit_title{"Quit Corvid", "退出 Corvid", "結束 Corvid"};
inline constexpr Text unknown_action{"Unknown desktop action: {}", "未知桌面动作：{}", "未知的桌面動作：{}"};
inline constexpr Text no_supervisor{"The supervisor is not ready yet", "监督器尚未初始化",
                                    "監督器尚未初始化"};

}  // namespace texts

}  // namespace corvid::desktop
