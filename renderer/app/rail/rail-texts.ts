/*
 * Holds the rail's texts for credits, languages, navigation and the state of the backend, each in
 * English, Chinese and Japanese. They are plain data: `satisfies` checks every tree against
 * TextTree yet keeps its exact keys in the type, so a lookup by key can still be checked.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

export const creditTexts = {
  buy: { en: 'Buy', zh: '购买', ja: '購入' },
  emptyBalance: {
    en: 'Your credits are used up. Buy more to generate.',
    zh: '积分已用完，购买后可继续生成。',
    ja: 'クレジットがなくなりました。生成を続けるには購入してください。',
  },
  lowBalance: { en: 'You are running low on credits.', zh: '积分即将用完。', ja: 'クレジットが残りわずかです。' },
  recharge: { en: 'Top up', zh: '充值', ja: '追加' },
} satisfies TextTree

/** Languages are called what their speakers call them. */
export const languageTexts = {
  en: { en: 'English', zh: 'English', ja: 'English' },
  ja: { en: '日本語', zh: '日本語', ja: '日本語' },
  label: { en: 'Language', zh: '语言', ja: '言語' },
  short: { en: 'EN', zh: '中', ja: 'JA' },
  zh: { en: '简体中文', zh: '简体中文', ja: '简体中文' },
} satisfies TextTree

/**
 * `label` names the list of destinations as a whole; the shell gives it to the nav element as its
 * accessible name.
 */
export const navigationTexts = {
  home: { en: 'Home', zh: '首页', ja: 'ホーム' },
  label: { en: 'Library', zh: '库', ja: 'ライブラリ' },
  profile: { en: 'Account', zh: '账号', ja: 'アカウント' },
  projects: { en: 'Projects', zh: '项目', ja: 'プロジェクト' },
  settings: { en: 'Settings', zh: '设置', ja: '設定' },
  trash: { en: 'Recycle bin', zh: '回收站', ja: 'ごみ箱' },
  worlds: { en: 'Worlds', zh: '世界', ja: 'ワールド' },
} satisfies TextTree

/**
 * The texts sit under `status` by the name of the state, so a state can serve as the last part of
 * a key.
 */
export const backendTexts = {
  status: {
    checking: { en: 'Connecting…', zh: '正在连接…', ja: '接続中…' },
    degraded: { en: 'Cloud is slow', zh: '云服务响应缓慢', ja: 'クラウドの動作が不安定' },
    offline: { en: 'Offline', zh: '离线', ja: 'オフライン' },
    online: { en: 'Online', zh: '在线', ja: 'オンライン' },
  },
} satisfies TextTree
