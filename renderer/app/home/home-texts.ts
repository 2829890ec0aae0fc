import type { TextTree } from '../../foundation/texts/text-tree'

export const homeHeroTexts = {
  continueProject: { en: 'Continue', zh: '继续', ja: '続ける' },
  library: { en: 'Library', zh: '库', ja: 'ライブラリ' },
  loadFailed: {
    projects: { en: 'Your projects could not be read.', zh: '无法读取你的项目。', ja: 'プロジェクトを読み込めませんでした。' },
    worlds: { en: 'Your Worlds could not be read.', zh: '无法读取你的世界。', ja: 'ワールドを読み込めませんでした。' },
  },
} satisfies TextTree
