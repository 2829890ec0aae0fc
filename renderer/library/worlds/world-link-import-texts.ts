/*
 * Holds the wording of the dialog that imports a world from a share link: its labels, its progress
 * and success messages, and one message for each failure code listed, in English, Chinese and
 * Japanese.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

/**
 * `satisfies` checks the shape against `TextTree` and still keeps the exact keys in the type, so a
 * misspelt key can be noticed where a text is used. The placeholders `{name}` and `{count}` must
 * be spelt alike in the three languages. With a world "Harbour" and 2 missing files, the English
 * partial message reads “Harbour” is in your library. Media files missing: 2. The count stands
 * after a colon there, so the sentence fits one file as well as several.
 */
export const worldLinkImportTexts = {
  description: {
    en: 'Paste a share link. The World is added to your library as a copy.',
    zh: '粘贴分享链接，该世界会作为副本加入你的库。',
    ja: '共有リンクを貼り付けてください。ワールドはコピーとしてライブラリに加わります。',
  },
  /** By the code of the failure. */
  errors: {
    WORLD_LINK_EXPIRED: {
      en: 'This link has expired. Ask for a new one.',
      zh: '链接已过期，请向对方索取新链接。',
      ja: 'リンクの有効期限が切れています。新しいリンクを送ってもらってください。',
    },
    WORLD_LINK_INVALID_URL: {
      en: 'This isn’t the share link of a World.',
      zh: '这不是世界的分享链接。',
      ja: 'ワールドの共有リンクではありません。',
    },
    WORLD_LINK_NETWORK: {
      en: 'The World could not be downloaded. Check your connection and try again.',
      zh: '下载失败，请检查网络后重试。',
      ja: 'ダウンロードできませんでした。接続を確認して、もう一度お試しください。',
    },
    WORLD_LINK_NOT_CONFIGURED: {
      en: 'Share links are not available in this version.',
      zh: '此版本不支持分享链接。',
      ja: 'このバージョンでは共有リンクを使えません。',
    },
    WORLD_LINK_NOT_PACKAGE: {
      en: 'There is no World behind this link.',
      zh: '该链接中没有世界。',
      ja: 'このリンクの先にワールドはありません。',
    },
    WORLD_LINK_TIMEOUT: {
      en: 'The download took too long. Try again.',
      zh: '下载超时，请重试。',
      ja: 'ダウンロードに時間がかかりすぎました。もう一度お試しください。',
    },
    WORLD_LINK_TOO_LARGE: {
      en: 'This World is too large to download.',
      zh: '该世界过大，无法下载。',
      ja: 'このワールドは大きすぎてダウンロードできません。',
    },
    WORLD_LINK_UNAVAILABLE: {
      en: 'This World is no longer shared.',
      zh: '对方已停止分享此世界。',
      ja: 'このワールドの共有は終了しています。',
    },
    unexpected: {
      en: 'The World could not be imported. Try again.',
      zh: '导入失败，请重试。',
      ja: '読み込めませんでした。もう一度お試しください。',
    },
  },
  importing: { en: 'Importing…', zh: '正在导入…', ja: '読み込み中…' },
  submit: { en: 'Import World', zh: '导入世界', ja: 'ワールドを読み込む' },
  success: { en: '“{name}” is in your library', zh: '“{name}”已加入你的库', ja: '「{name}」をライブラリに追加しました' },
  successPartial: {
    en: '“{name}” is in your library. Media files missing: {count}',
    zh: '“{name}”已加入你的库，缺少 {count} 个媒体文件',
    ja: '「{name}」をライブラリに追加しました。{count}件のメディアファイルがありません',
  },
  title: { en: 'Import a World from a link', zh: '从链接导入世界', ja: 'リンクからワールドを読み込む' },
  urlLabel: { en: 'Share link', zh: '分享链接', ja: '共有リンク' },
  urlPlaceholder: { en: 'https://…', zh: 'https://…', ja: 'https://…' },
} satisfies TextTree
