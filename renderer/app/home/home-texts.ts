import type { TextTree } from '../../foundation/texts/text-tree'

export const homeHeroTexts = {
  continueProject: { en: 'Continue', zh: '继续', ja: '続ける' },
  library: { en: 'Library', zh: '库', ja: 'ライブラリ' },
} satisfies TextTree
