/*
 * Words the states of opening, saving and closing a canvas in three languages.
 */
import type { TextTree } from '../foundation/texts/text-tree'

/**
 * The keys are read with 'canvasDocument.' in front, which this tree doesn't contain itself. Some
 * texts promise behaviour: saveFailedHint says that saving is tried again, and closingUnsaved that
 * a second close goes through and loses the changes. Change such a text together with the code
 * that keeps its promise.
 */
export const canvasDocumentTexts = {
  opening: { en: 'Opening the canvas…', zh: '正在打开画布…', ja: 'キャンバスを開いています…' },
  openingLarge: {
    en: 'This project is large, so it can take a few minutes. Please keep the window open.',
    zh: '项目内容较多，可能需要几分钟，请不要关闭窗口。',
    ja: '大きなプロジェクトのため、数分かかることがあります。閉じずにお待ちください。',
  },
  loadFailed: { en: 'This canvas could not be opened', zh: '无法打开画布', ja: 'キャンバスを開けませんでした' },
  loadFailedHint: {
    en: 'Nothing in it was changed.',
    zh: '画布内容没有任何改动。',
    ja: '内容は変更されていません。',
  },
  saveFailed: { en: 'Your latest changes are not saved yet', zh: '最近的修改尚未保存', ja: '最新の変更がまだ保存されていません' },
  saveFailedHint: {
    en: 'Keep the studio open. It goes on trying.',
    zh: '请不要关闭程序，稍后会自动重试。',
    ja: '閉じずにお待ちください。自動で再試行します。',
  },
  saved: { en: 'All changes are saved', zh: '所有修改均已保存', ja: 'すべての変更を保存しました' },
  replacedByPackage: {
    en: 'The imported package has replaced work on this canvas. Undo brings it back.',
    zh: '导入的项目包替换了画布上的内容。撤销可恢复原内容。',
    ja: '読み込んだパッケージがキャンバスの内容を置き換えました。元に戻すと復元できます。',
  },
  closingUnsaved: {
    en: 'Your latest changes are not saved. If you close the window again, they will be lost.',
    zh: '最近的修改尚未保存。再次关闭窗口将丢失这些修改。',
    ja: '最新の変更が保存されていません。もう一度閉じると失われます。',
  },
} satisfies TextTree
