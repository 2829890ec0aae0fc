/*
 * Holds the player's wording in English, Chinese and Japanese; satisfies checks its shape against
 * the text tree and still keeps the inferred keys for lookups.
 */
import type { TextTree } from '../../texts/text-tree'

export const mediaPlayerTexts = {
  video: { en: 'Video player', zh: '视频播放器', ja: '動画プレーヤー' },
  audio: { en: 'Audio player', zh: '音频播放器', ja: '音声プレーヤー' },
  play: { en: 'Play', zh: '播放', ja: '再生' },
  pause: { en: 'Pause', zh: '暂停', ja: '一時停止' },
  seek: { en: 'Position', zh: '播放进度', ja: '再生位置' },
  volume: { en: 'Volume', zh: '音量', ja: '音量' },
  fullscreen: { en: 'Full screen', zh: '全屏', ja: '全画面表示' },
  exitFullscreen: { en: 'Exit full screen', zh: '退出全屏', ja: '全画面表示を終了' },
} satisfies TextTree
