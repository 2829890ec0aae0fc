/*
 * Holds the wording of the announcement banners in English, Chinese and Japanese.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

/**
 * `satisfies` checks the shape against TextTree while the exact keys stay in the type, so a
 * mistyped key fails to compile.
 */
export const clientBannerTexts = {
  coverAlt: { en: 'Announcement', zh: '公告图片', ja: 'お知らせの画像' },
  /** Followed by a number. */
  goTo: { en: 'Show announcement', zh: '查看公告', ja: 'お知らせを表示' },
  next: { en: 'Next announcement', zh: '下一条公告', ja: '次のお知らせ' },
  openFailed: { en: 'The page could not be opened', zh: '无法打开页面', ja: 'ページを開けませんでした' },
  openLink: { en: 'Open the announcement', zh: '打开公告', ja: 'お知らせを開く' },
  previous: { en: 'Previous announcement', zh: '上一条公告', ja: '前のお知らせ' },
  regionLabel: { en: 'Announcements', zh: '公告', ja: 'お知らせ' },
} satisfies TextTree
