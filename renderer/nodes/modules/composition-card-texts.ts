import type { TextTree } from '../../foundation/texts/text-tree'

export const compositionCardTexts = {
  canvas: {
    nodeCards: {
      composition: {
        exportInterrupted: { en: 'The last export was cut off', zh: '上次导出被中断', ja: '前回の書き出しは中断されました' },
        exporting: { en: 'Exporting', zh: '正在导出', ja: '書き出し中' },
        open: { en: 'Open the cutting room', zh: '打开剪辑台', ja: '編集室を開く' },
      },
    },
  },
  workflow: {
    nodes: {
      composition: {
        metrics: {
          clips: { en: 'Clips', zh: '片段', ja: 'クリップ' },
          duration: { en: 'Length', zh: '时长', ja: '長さ' },
        },
      },
    },
  },
} satisfies TextTree
