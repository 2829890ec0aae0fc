/*
 * Holds one text, "Continue", in three languages, with its shape checked against `TextTree`.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

export const homeHeroTexts = {
  continueProject: { en: 'Continue', zh: '继续', ja: '続ける' },
} satisfies TextTree
