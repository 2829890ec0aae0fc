/*
 * Holds the texts for opening a file or showing it in the system's file manager, in three
 * languages: two failures, and three labels for the same action that differ by the file manager
 * they name.
 */
import type { TextTree } from '../foundation/texts/text-tree'

export const localFileTexts = {
  openFailed: { en: 'The file could not be opened', zh: '无法打开该文件', ja: 'ファイルを開けませんでした' },
  revealFailed: {
    en: 'The folder could not be shown',
    zh: '无法打开所在文件夹',
    ja: 'フォルダーを表示できませんでした',
  },
  revealInExplorer: { en: 'Show in File Explorer', zh: '在文件资源管理器中显示', ja: 'エクスプローラーで表示' },
  revealInFiles: { en: 'Show in folder', zh: '在文件夹中显示', ja: 'フォルダーで表示' },
  revealInFinder: { en: 'Show in Finder', zh: '在访达中显示', ja: 'Finderで表示' },
} satisfies TextTree
