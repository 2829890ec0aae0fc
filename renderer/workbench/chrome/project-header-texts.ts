import type { TextTree } from '../../foundation/texts/text-tree'

/** Under "canvas.projectView". */
export const projectViewTexts = {
  canvas: { en: 'Canvas', zh: '画布', ja: 'キャンバス' },
  folder: { en: 'Folder', zh: '文件夹', ja: 'フォルダー' },
  label: { en: 'Show the project as', zh: '项目视图', ja: 'プロジェクトの表示' },
} satisfies TextTree
