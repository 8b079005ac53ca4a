import { t } from '../../stores/preferences.svelte';
import type { Text, TextKey } from '../../texts';

/** For buttons that are called alike in each row: what one does, and for whom. */
export const actionFor = (action: TextKey | Text, name: string) => `${t(action)}: ${name}`;

/** What a group of settings is for, below its name. */
export const aboutTexts = {
  newSessions: [
    'What a new conversation begins with. Each conversation can change it for itself.',
    '新对话开始时的选择。每个对话都可以自行更改。',
    '新對話開始時的選擇。每個對話都可以自行變更。',
  ],
  providers: [
    'Services that offer models. You reach them by an account there, or by a key.',
    '提供模型的服务。可使用其账户或密钥连接。',
    '提供模型的服務。可使用其帳戶或金鑰連線。',
  ],
  ownServers: [
    'Models that run on your own machine, or on another one that you can reach.',
    '在你自己的机器或你能连接的其他机器上运行的模型。',
    '在你自己的機器或你能連線的其他機器上執行的模型。',
  ],
  offeredModels: [
    'Lists of models show only those with a tick.',
    '模型列表中只显示勾选的模型。',
    '模型清單中只顯示勾選的模型。',
  ],
  proxy: [
    'Only for networks that reach the internet through one.',
    '仅在网络必须通过代理服务器访问互联网时需要。',
    '僅在網路必須透過 Proxy 伺服器連上網際網路時需要。',
  ],
  tools: [
    'What agents may use in a new conversation. Each conversation can change it for itself.',
    '智能体在新对话中可以使用的工具。每个对话都可以自行更改。',
    '代理程式在新對話中可以使用的工具。每個對話都可以自行變更。',
  ],
  subagentSettings: [
    'Agents can give parts of their work to others, which work side by side.',
    '智能体可以把部分工作交给其他智能体同时进行。',
    '代理程式可以把部分工作交給其他代理程式同時進行。',
  ],
  subagentKinds: [
    'Each is good at something else. The agent chooses by what you say of them.',
    '各有所长。智能体根据你的描述来选择。',
    '各有所長。代理程式會依你的描述來選擇。',
  ],
  queueModes: [
    'How many of them the agent reads when it comes to them.',
    '智能体读取这些消息时，一次读取多少条。',
    '代理程式讀取這些訊息時，一次讀取多少則。',
  ],
  notices: [
    'What conversations tell you about their cost and their memory.',
    '对话中关于费用和记忆的提示。',
    '對話中關於費用和記憶的提示。',
  ],
  engine: [
    'What runs the agent. Extensions work in the external program only.',
    '运行智能体的程序。扩展仅在外部程序中有效。',
    '執行代理程式的程式。擴充功能僅在外部程式中有效。',
  ],
  mcpServers: [
    'Programs that give the agent more tools, such as a browser or a database.',
    '为智能体提供更多工具的程序，例如浏览器或数据库。',
    '為代理程式提供更多工具的程式，例如瀏覽器或資料庫。',
  ],
  skills: [
    'Instructions for certain tasks, which the agent reads when it has such a task.',
    '针对特定任务的说明，智能体在遇到此类任务时会读取。',
    '針對特定任務的說明，代理程式在遇到此類任務時會讀取。',
  ],
  packages: [
    'Several skills in one, often with extensions for the external engine.',
    '将多个技能打包在一起，通常还带有外部引擎的扩展。',
    '將多個技能打包在一起，通常還帶有外部引擎的擴充功能。',
  ],
  trust: [
    'A project can have settings, skills and servers of its own. They may start programs, so they wait for your consent.',
    '项目可以有自己的设置、技能和服务器。它们可能会启动程序，因此需要你的同意。',
    '專案可以有自己的設定、技能和伺服器。它們可能會啟動程式，因此需要你的同意。',
  ],
} as const satisfies Partial<Record<TextKey, Text>>;

/** What each kind of notice tells. */
export const noticeTexts = {
  cacheMisses: [
    'When a provider had to read the conversation anew, which costs more.',
    '提供商需要重新读取对话时提示，这会增加费用。',
    '供應商需要重新讀取對話時提示，這會增加費用。',
  ],
  cacheWarming: [
    'When corvid paid a little so that the provider remembers the conversation.',
    'corvid 花费少量费用让提供商记住对话时提示。',
    'corvid 花費少量費用讓供應商記住對話時提示。',
  ],
  compactionCosts: [
    'What it cost to summarise earlier messages of a long conversation.',
    '总结长对话中较早的消息所花的费用。',
    '總結長對話中較早的訊息所花的費用。',
  ],
  reasoningDrops: [
    'When a model can’t read what another one thought before it.',
    '模型无法读取之前其他模型的思考时提示。',
    '模型無法讀取先前其他模型的思考時提示。',
  ],
} as const satisfies Partial<Record<TextKey, Text>>;

/** What signing in with an account needs first. */
export const needTexts = {
  program: ['Signing in needs the program {0}.', '登录需要 {0} 程序。', '登入需要 {0} 程式。'],
  variable: ['Signing in needs the variable {0}.', '登录需要环境变量 {0}。', '登入需要環境變數 {0}。'],
} as const satisfies Record<string, Text>;

export const trustTexts = {
  trust: [
    'Trust {0} and all folders below it, with the settings, skills and servers that they have now and later',
    '信任 {0} 及其所有子文件夹，包括其现在和以后自带的设置、技能和服务器',
    '信任 {0} 及其所有子資料夾，包括其現在和日後自帶的設定、技能和伺服器',
  ],
  unlisted: [
    'What it has of its own waits for this, and isn’t listed yet.',
    '其自带的内容需要你先信任，目前尚未列出。',
    '其自帶的內容需要你先信任，目前尚未列出。',
  ],
  startsElsewhere: [
    'Servers need this to work with the project’s files. Until then, those that are programs start in an empty folder, where the project can’t make them run its code. That folder is deleted when they end.',
    '服务器需要你先信任，才能处理项目的文件。在此之前，以程序形式运行的服务器会在空文件夹中启动，以免项目借它们运行自己的代码。它们结束后，该文件夹会被删除。',
    '伺服器需要你先信任，才能處理專案的檔案。在此之前，以程式形式執行的伺服器會在空資料夾中啟動，以免專案藉它們執行自己的程式碼。它們結束後，該資料夾會被刪除。',
  ],
} as const satisfies Record<string, Text>;

export const serverTexts = {
  none: ['No servers yet.', '尚无服务器。', '尚無伺服器。'],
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
    'Its command or address, or the part of mcp.json that its page shows',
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
    "This isn't a command, an address or part of an mcp.json.",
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
  enabled: ['Agents may use sub-agents', '允许智能体将工作交给其他智能体', '允許代理程式將工作交給其他代理程式'],
  enabledHint: [
    'Open conversations get these tools later.',
    '已运行的智能体将在下次启动时获得这些工具。',
    '已在執行的代理程式將在下次啟動時獲得這些工具。',
  ],
  most: ['Running at once, at most', '同时工作的最大数量', '同時工作的最大數量'],
  given: ['built in', 'corvid 自带', 'corvid 內建'],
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
  exists: ['{0} exists already. Choose another name.', '{0} 已存在，请换一个名称。', '{0} 已存在，請換一個名稱。'],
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
  none: ['No skills yet.', '尚无技能。', '尚無技能。'],
  leftOut: ['Left out: {0} ({1})', '未使用：{0}（{1}）', '未使用：{0}（{1}）'],
  byModel: ['The agent may choose it by itself', '智能体可以自行选用', '代理程式可自行選用'],
  find: ['Find a skill, or say where it comes from', '查找技能，或输入其来源', '尋找技能，或輸入其來源'],
  search: ['Search', '搜索', '搜尋'],
  onlyHere: ['Only in {0}', '仅在 {0} 中', '僅在 {0} 中'],
  look: ['Look for updates', '检查更新', '檢查更新'],
  takeAll: ['Update all', '全部更新', '全部更新'],
  newer: ['Update available', '有新版本。', '有新版本。'],
  newest: ['Everything is up to date.', '均为最新版本。', '均為最新版本。'],
  kept: [
    'The version before is kept, with what you changed in it: {0}',
    '更新前的版本及你的更改已保留在：{0}',
    '更新前的版本及你的變更已保留在：{0}',
  ],
  working: ['Working… Stay on this page.', '正在处理…请留在此页面。', '處理中…請留在此頁面。'],
} as const satisfies Record<string, Text>;

export const packageTexts = {
  none: ['No packages yet.', '尚无软件包。', '尚無套件。'],
  missing: ['Not installed yet', '尚未安装', '尚未安裝'],
  update: ['Update', '更新', '更新'],
  unknown: ["Couldn't check {0}.", '未能获知 {0} 的版本。', '無法得知 {0} 的版本。'],
  remove: ['Remove {0}, with all that it brought?', '移除 {0} 及其带来的所有内容？', '移除 {0} 及其帶來的所有內容？'],
  source: ['A package, by where it comes from', '软件包来源', '套件來源'],
  install: ['Install', '安装', '安裝'],
  warning: [
    'Installing runs its maker’s code on this machine. Extensions, prompts and themes work in sessions of the external engine only.',
    '安装会在此机器上运行其作者的代码。扩展、提示和主题仅在外部引擎的会话中有效。',
    '安裝會在此機器上執行其作者的程式碼。擴充功能、提示和佈景主題僅在外部引擎的工作階段中有效。',
  ],
} as const satisfies Record<string, Text>;
