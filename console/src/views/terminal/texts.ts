import type { Text } from '../../texts';

export const texts = {
  name: ['Terminal {0}', '终端 {0}', '終端機 {0}'],
  add: ['New terminal', '新建终端', '新增終端機'],
  back: ['{0}: back to the message', '{0}：回到消息', '{0}：回到訊息'],
  close: ['Close this terminal', '关闭此终端', '關閉此終端機'],
  closeIt: [
    'Close {0}? What still runs in it ends.',
    '关闭{0}？其中仍在运行的程序将结束。',
    '關閉{0}？其中仍在執行的程式將會結束。',
  ],
  ended: ['The shell has ended.', 'Shell 已结束。', 'Shell 已結束。'],
  failed: ['The shell exited with code {0}.', 'Shell 已结束，退出码 {0}。', 'Shell 已結束，結束碼 {0}。'],
  tooLong: [
    'This was too much to type at once. Nothing of it was typed.',
    '一次输入的内容过多，未输入任何内容。',
    '一次輸入的內容過多，未輸入任何內容。',
  ],
  input: ['Terminal input', '终端输入', '終端機輸入'],
  tooMuch: [
    'Too much output to read aloud. Go through the lines to read it.',
    '输出过多，无法朗读。请逐行阅读。',
    '輸出過多，無法朗讀。請逐行閱讀。',
  ],
} as const satisfies Record<string, Text>;
