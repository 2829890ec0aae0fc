/*
 * Holds the words for choosing and opening a world in three languages; `satisfies` checks each
 * tree's shape and still keeps its exact keys for the type checker.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

export const worldBindingActionTexts = {
  bindWorld: { en: 'Choose a World', zh: '选择世界', ja: 'ワールドを選ぶ' },
  openWorld: { en: 'Open World', zh: '打开世界', ja: 'ワールドを開く' },
} satisfies TextTree

export const worldBindingTexts = {
  title: { en: 'Choose a World', zh: '选择世界', ja: 'ワールドを選ぶ' },
  unboundDescription: {
    en: 'The characters, scenes and props of a World look the same in every shot.',
    zh: '使用世界中的角色、场景和道具，每个镜头都能保持一致。',
    ja: 'ワールドのキャラクター・シーン・小道具を使うと、どのショットでも同じ見た目になります。',
  },
} satisfies TextTree
