/*
 * Holds texts of the home page in English, Chinese and Japanese. HomeLoadFailure builds its key
 * from 'projects' or 'worlds', so the entries under loadFailed have to keep those names.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

export const homeHeroTexts = {
  continueProject: { en: 'Continue', zh: '继续', ja: '続ける' },
  library: { en: 'Library', zh: '库', ja: 'ライブラリ' },
  arriving: {
    en: 'More projects and Worlds from your account are on their way to this computer.',
    zh: '账号中还有项目和世界正在同步到这台电脑。',
    ja: 'アカウントのプロジェクトとワールドを、このコンピューターに転送中です。',
  },
  loadFailed: {
    projects: { en: 'Your projects could not be read.', zh: '无法读取你的项目。', ja: 'プロジェクトを読み込めませんでした。' },
    worlds: { en: 'Your Worlds could not be read.', zh: '无法读取你的世界。', ja: 'ワールドを読み込めませんでした。' },
  },
} satisfies TextTree
