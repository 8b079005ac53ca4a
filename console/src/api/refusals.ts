// What the server refuses most, in the language of the page. It says it in English, and so do other programs.
import { t } from '../stores/preferences.svelte';
import type { Text } from '../texts';

/** By how they begin; {0} is what follows. */
const refusals: Record<string, Text> = {
  'Directory does not exist': ['This folder doesn\'t exist. {0}', '此文件夹不存在。{0}', '此資料夾不存在。{0}'],
  'Directory already exists': ['This folder already exists. {0}', '此文件夹已存在。{0}', '此資料夾已存在。{0}'],
  'Directory name must be a single folder name': [
    'Give one name, without slashes.',
    '请输入单个名称，不含斜杠。',
    '請輸入單一名稱，不含斜線。',
  ],
  'Invalid password': ['Invalid password', '密码错误。', '密碼錯誤。'],
  'File not found': ['This file is gone.', '此文件已不存在。', '此檔案已不存在。'],
  'Invalid file name': ["This can't be a file's name. {0}", '文件名无效。{0}', '檔案名稱無效。{0}'],
  'Cannot move a folder into itself': [
    "A folder can't be moved into itself.",
    '无法将文件夹移动到其自身内。',
    '無法將資料夾移動到其自身內。',
  ],
  'Uploads must total 100MB or less': [
    'More than 100 MB at once is too much.',
    '一次最多上传 100 MB。',
    '一次最多上傳 100 MB。',
  ],
  "The disk doesn't answer": ["The disk doesn't answer.", '磁盘没有响应。', '磁碟沒有回應。'],
  'Access denied': ["corvid may not open this.", 'corvid 无权打开此项。', 'corvid 無權開啟此項目。'],
  'Not a git repository': ['This folder is in no git repository.', '此文件夹不在 Git 仓库中。', '此資料夾不在 Git 儲存庫中。'],
  'Not a valid branch name': ["This can't be a branch's name: {0}", '分支名称无效：{0}', '分支名稱無效：{0}'],
  'Session not found': ['This session is gone.', '此会话已不存在。', '此工作階段已不存在。'],
  'The session is running': [
    'The agent is working. Stop it first.',
    '智能体正在工作。请先停止它。',
    '代理程式正在工作。請先停止它。',
  ],
  'The session has no usable text to name': [
    'Nothing has been said yet that could name it.',
    '尚无可用于命名的内容。',
    '尚無可用於命名的內容。',
  ],
  'No model selected': [
    'No model is chosen. Connect one in the settings, under Models.',
    '尚未选择模型。请在设置的“模型”中连接一个。',
    '尚未選擇模型。請在設定的「模型」中連接一個。',
  ],
  'No API key found for': ['There is no key for {0}.', '{0} 没有密钥。', '{0} 沒有金鑰。'],
  'start nimbo rpc': [
    "The external engine can't be started. {0}",
    '无法启动外部引擎。{0}',
    '無法啟動外部引擎。{0}',
  ],
  'full output unavailable': ["This output isn't kept any more.", '此输出已不再保留。', '此輸出已不再保留。'],
  'Invalid proxy URL': ["This isn't a proxy's address.", '代理服务器地址无效。', 'Proxy 伺服器位址無效。'],
};

export function inOwnWords(refusal: string): string {
  const found = Object.entries(refusals).find(([begin]) => refusal.startsWith(begin));
  return found ? t(found[1], refusal.slice(found[0].length).replace(/^[:.\s]+/, '')).trim() : refusal;
}
