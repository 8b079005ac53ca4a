import type { Text } from '../../texts';

export const texts = {
  tree: ['Files of the project', '项目文件', '專案檔案'],
  empty: ['This folder is empty.', '此文件夹为空。', '此資料夾是空的。'],
  showAll: ['Show build output and dependencies', '也显示构建和下载的文件', '也顯示建置和下載的檔案'],
  newFile: ['New file', '新建文件', '新增檔案'],
  move: ['Move', '移动', '移動'],
  moveTo: ['Folder to move it to', '移动到的文件夹', '要移至的資料夾'],
  showInFolder: ['Show in folder', '在文件夹中显示', '在資料夾中顯示'],
  download: ['Download', '下载', '下載'],
  upload: ['Add files', '添加文件', '加入檔案'],
  deleteFile: ['Delete {0} for good?', '永久删除 {0}？', '永久刪除 {0}？'],
  deleteFolder: [
    'Delete {0} for good, with everything in it?',
    '永久删除 {0} 及其中的所有内容？',
    '永久刪除 {0} 及其中的所有內容？',
  ],
  replace: ['Replace {0}?', '替换 {0}？', '取代 {0}？'],
  replaceIt: ['Replace', '替换', '取代'],
  unreadable: ["{0} can't be read.", '无法读取 {0}。', '無法讀取 {0}。'],
  tooLarge: ['{0} is larger than 100 MB.', '{0} 超过 100 MB。', '{0} 超過 100 MB。'],
  preview: ['Preview', '预览', '預覽'],
  noPicture: ["This picture can't be shown.", '无法显示此图片。', '無法顯示此圖片。'],
  outside: [
    '{0} leads out of this project. Open it anyway?',
    '{0} 指向此项目之外。仍要打开吗？',
    '{0} 指向此專案之外。仍要開啟嗎？',
  ],
  open: ['Open', '打开', '開啟'],
} as const satisfies Record<string, Text>;
