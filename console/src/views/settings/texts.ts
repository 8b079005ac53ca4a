import type { Text } from '../../texts';

export const serverTexts = {
  servers: ['MCP servers', 'MCP 服务器', 'MCP 伺服器'],
  none: ['No server yet.', '尚无服务器。', '尚無伺服器。'],
  test: ['Test', '测试', '測試'],
  testing: ['Connecting…', '正在连接…', '正在連線…'],
  connected: ['It works, and brings {0} tools.', '连接成功，提供 {0} 个工具。', '連線成功，提供 {0} 個工具。'],
  removeServer: [
    'Remove {0}, with its settings and its login?',
    '移除 {0} 及其设置和登录信息？',
    '移除 {0} 及其設定和登入資訊？',
  ],
  addServer: ['Add an MCP server', '添加 MCP 服务器', '新增 MCP 伺服器'],
  entry: [
    'Its command or address, or the piece of mcp.json that its page gives',
    '其命令或地址，或其页面提供的 mcp.json 片段',
    '其指令或位址，或其頁面提供的 mcp.json 片段',
  ],
  nameHint: ['Made from it', '自动生成', '自動產生'],
  onlyHere: ['Only in {0}', '仅在 {0} 中', '僅在 {0} 中'],
  runs: [
    'A command runs on this machine, with your rights.',
    '命令将以你的权限在此机器上运行。',
    '指令將以你的權限在此機器上執行。',
  ],
  unclear: [
    'This is no command, no address and no piece of mcp.json.',
    '这不是命令、地址或 mcp.json 片段。',
    '這不是指令、位址或 mcp.json 片段。',
  ],
  openLogin: ['Open the login page', '打开登录页面', '開啟登入頁面'],
  pasteBack: [
    'If the browser ends at an error, paste its address here',
    '如果浏览器最后显示错误，请将其地址粘贴到此处',
    '如果瀏覽器最後顯示錯誤，請將其網址貼到此處',
  ],
} as const satisfies Record<string, Text>;
