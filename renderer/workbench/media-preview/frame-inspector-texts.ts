/*
 * Holds the English, Chinese and Japanese wording for the frame inspector and for the buttons that
 * resize panels. Components look these texts up by dotted key, such as
 * canvas.frameInspector.capturing, so renaming a key here means changing each lookup as well.
 */
import type { TextTree } from '../../foundation/texts/text-tree'

/**
 * `satisfies` checks the shape and still keeps the exact keys in the type. Texts followed by a
 * number get a frame index plus one, so index 4 reads 'Frame 5'.
 */
export const frameInspectorTexts = {
  captureDescription: {
    en: 'Puts this frame on the canvas as an image',
    zh: '将当前帧作为图片添加到画布',
    ja: 'このフレームを画像としてキャンバスに追加します',
  },
  captureFailed: {
    en: 'The frame could not be captured. Try again.',
    zh: '截取失败，请重试。',
    ja: 'フレームを取り出せませんでした。もう一度お試しください。',
  },
  captured: { en: 'Added to the canvas', zh: '已添加到画布', ja: 'キャンバスに追加しました' },
  capturing: { en: 'Capturing…', zh: '正在截取…', ja: '取り出しています…' },
  /** Followed by a number. */
  currentFrame: { en: 'Frame', zh: '帧', ja: 'フレーム' },
  /** Followed by a number. */
  imageNodeTitle: { en: 'Frame', zh: '视频帧', ja: 'フレーム' },
  metadataFailed: {
    en: 'The frames of this video could not be read. You can still play it.',
    zh: '无法读取此视频的帧，仍可正常播放。',
    ja: 'この動画のフレームを読み取れませんでした。再生はできます。',
  },
  next: { en: 'Next frame', zh: '下一帧', ja: '次のフレーム' },
  preparing: { en: 'Reading the frames…', zh: '正在读取视频帧…', ja: 'フレームを読み込んでいます…' },
  previous: { en: 'Previous frame', zh: '上一帧', ja: '前のフレーム' },
  seek: { en: 'Choose a frame', zh: '选择帧', ja: 'フレームを選ぶ' },
  title: { en: 'Capture frame', zh: '截取当前帧', ja: 'フレームを取り出す' },
} satisfies TextTree

/** Of the panels under and over nodes. */
export const panelTexts = {
  maximize: { en: 'Enlarge', zh: '放大', ja: '拡大する' },
  minimize: { en: 'Make smaller', zh: '还原', ja: '元の大きさに戻す' },
} satisfies TextTree
