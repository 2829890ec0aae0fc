import type { TextTree } from '../../foundation/texts/text-tree'

export const productionFocusTexts = {
  enter: { en: 'Focus on this production', zh: '聚焦此制片', ja: 'このプロダクションだけを表示' },
  exit: { en: 'Show everything', zh: '显示全部', ja: 'すべて表示' },
} satisfies TextTree
