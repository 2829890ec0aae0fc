import type { TextTree } from '../../foundation/texts/text-tree'

/** Under "canvas.import". */
export const importTexts = {
  errors: {
    fileTooLarge: {
      en: 'This file is too large for the canvas.',
      zh: '文件过大，无法放入画布。',
      ja: 'ファイルが大きすぎて、キャンバスに置けません。',
    },
    readFailed: {
      en: 'This content could not be read.',
      zh: '无法读取此内容。',
      ja: 'この内容を読み込めませんでした。',
    },
    unsupported: {
      en: 'The canvas can’t use this type of content.',
      zh: '画布不支持此类内容。',
      ja: 'この形式はキャンバスで使えません。',
    },
  },
  processing: { en: 'Importing…', zh: '正在导入…', ja: '取り込み中…' },
} satisfies TextTree

/** Under "canvas.externalMedia". */
export const externalMediaTexts = {
  defaultAudioName: { en: 'Sound', zh: '音频', ja: '音声' },
  defaultVideoName: { en: 'Video', zh: '视频', ja: '動画' },
  errors: {
    partial: {
      en: '{failed} of {total} files could not be imported.',
      zh: '{total} 个文件中有 {failed} 个导入失败。',
      ja: '{total}件のうち{failed}件を取り込めませんでした。',
    },
    unavailable: { en: 'The files could not be imported.', zh: '无法导入文件。', ja: 'ファイルを取り込めませんでした。' },
  },
} satisfies TextTree

/** Under "canvas.externalImages". */
export const externalImageTexts = {
  defaultName: { en: 'Picture', zh: '图片', ja: '画像' },
} satisfies TextTree

/** Under "mediaHistoryRestore". */
export const mediaHistoryRestoreTexts = {
  busy: {
    en: 'Something is being generated here. Wait until it is ready.',
    zh: '此节点正在生成，请等待完成。',
    ja: 'このノードは生成中です。完了までお待ちください。',
  },
} satisfies TextTree
