import type { Text } from '../../texts';

export const serverTexts = {
  none: ['No server yet.', '尚无服务器。', '尚無伺服器。'],
  test: ['Test', '测试', '測試'],
  testing: ['Connecting…', '正在连接…', '正在連線…'],
  connected: ['It works. Tools: {0}', '连接成功。工具：{0}', '連線成功。工具：{0}'],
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
  lacking: [
    '{0} has neither "command" nor "url": one of them is missing.',
    '{0} 缺少 "command" 或 "url"。',
    '{0} 缺少 "command" 或 "url"。',
  ],
  openLogin: ['Open the login page', '打开登录页面', '開啟登入頁面'],
  pasteBack: [
    'If the browser ends at an error, paste its address here',
    '如果浏览器最后显示错误，请将其地址粘贴到此处',
    '如果瀏覽器最後顯示錯誤，請將其網址貼到此處',
  ],
} as const satisfies Record<string, Text>;

export const subagentTexts = {
  enabled: ['Agents may hand work to others', '允许智能体将工作交给其他智能体', '允許代理程式將工作交給其他代理程式'],
  enabledHint: [
    'An agent that is awake already gets these tools at its next start.',
    '已运行的智能体将在下次启动时获得这些工具。',
    '已在執行的代理程式將在下次啟動時獲得這些工具。',
  ],
  most: ['At work at once, at most', '同时工作的最大数量', '同時工作的最大數量'],
  given: ['comes with corvid', 'corvid 自带', 'corvid 內建'],
  add: ['Add a kind', '添加类型', '新增類型'],
  remove: ['Remove {0}, with its instructions?', '移除 {0} 及其说明？', '移除 {0} 及其說明？'],
  description: ['When to use it', '何时使用', '何時使用'],
  prompt: ['Its instructions', '它的说明', '它的說明'],
  servers: ['It gets the tools of the MCP servers', '可使用 MCP 服务器的工具', '可使用 MCP 伺服器的工具'],
  skills: ['It gets the skills', '可使用技能', '可使用技能'],
  background: [
    'It works in the background, and reports when it is done',
    '在后台工作，完成后汇报',
    '在背景工作，完成後回報',
  ],
  usualLevel: ['as usual', '默认', '預設'],
  mostTurns: ['Turns at most', '最多轮数', '回合數上限'],
  noLimit: ['no limit', '不限', '不限'],
  taken: [
    '{0} comes with corvid. Choose another name.',
    '{0} 是 corvid 自带的类型，请换一个名称。',
    '{0} 是 corvid 內建的類型，請換一個名稱。',
  ],
  onlyHere: ['Only in {0}', '仅在 {0} 中', '僅在 {0} 中'],
} as const satisfies Record<string, Text>;

/** What the built-in ones are for, by their names. */
export const builtInKinds: Record<string, Text | undefined> = {
  'general-purpose': [
    'Takes on a task of its own, and carries it out',
    '独立完成一项具体的实现或调查任务',
    '獨立完成一項具體的實作或調查任務',
  ],
  explore: ['Looks around in the code, and changes nothing', '快速查看代码，不做修改', '快速檢視程式碼，不做修改'],
  plan: ['Plans how to build something, and changes nothing', '制定实现计划，不修改文件', '制定實作計畫，不修改檔案'],
};

export const skillTexts = {
  none: ['No skill yet.', '尚无技能。', '尚無技能。'],
  leftOut: ['Left out: {0} ({1})', '未使用：{0}（{1}）', '未使用：{0}（{1}）'],
  byModel: ['The agent may choose it by itself', '智能体可以自行选用', '代理程式可自行選用'],
  find: ['Find a skill, or say where it comes from', '查找技能，或输入其来源', '尋找技能，或輸入其來源'],
  search: ['Search', '搜索', '搜尋'],
  onlyHere: ['Only in {0}', '仅在 {0} 中', '僅在 {0} 中'],
  look: ['Look for updates', '检查更新', '檢查更新'],
  takeAll: ['Take all updates', '全部更新', '全部更新'],
  newer: ['There is a newer one.', '有新版本。', '有新版本。'],
  newest: ['All are the newest.', '均为最新版本。', '均為最新版本。'],
  kept: [
    'The version before is kept, with what you changed in it: {0}',
    '更新前的版本及你的更改已保留在：{0}',
    '更新前的版本及你的變更已保留在：{0}',
  ],
  working: ['At work… Stay on this page.', '正在处理…请留在此页面。', '處理中…請留在此頁面。'],
} as const satisfies Record<string, Text>;

export const packageTexts = {
  none: ['No package yet.', '尚无软件包。', '尚無套件。'],
  missing: ['Not installed yet', '尚未安装', '尚未安裝'],
  update: ['Update', '更新', '更新'],
  unknown: ['No answer about {0}.', '未能获知 {0} 的版本。', '無法得知 {0} 的版本。'],
  remove: ['Remove {0}, with all that it brought?', '移除 {0} 及其带来的所有内容？', '移除 {0} 及其帶來的所有內容？'],
  source: ['A package, by where it comes from', '软件包来源', '套件來源'],
  install: ['Install', '安装', '安裝'],
  warning: [
    'Installing runs its maker’s code on this machine. Extensions, prompts and themes work in sessions of the external engine only.',
    '安装会在此机器上运行其作者的代码。扩展、提示和主题仅在外部引擎的会话中有效。',
    '安裝會在此機器上執行其作者的程式碼。擴充功能、提示和佈景主題僅在外部引擎的工作階段中有效。',
  ],
} as const satisfies Record<string, Text>;
