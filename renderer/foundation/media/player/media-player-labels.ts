import type { Translate } from '../../texts/i18n'
import type { MediaPlayerLabels } from './media-player-controls'

/** The names of a player and its controls in the user's language. */
export function mediaPlayerLabels(t: Translate, kind: 'video' | 'audio'): MediaPlayerLabels {
  return {
    player: t(`canvas.mediaPlayer.${kind}`),
    play: t('canvas.mediaPlayer.play'),
    pause: t('canvas.mediaPlayer.pause'),
    seek: t('canvas.mediaPlayer.seek'),
    volume: t('canvas.mediaPlayer.volume'),
    fullscreen: t('canvas.mediaPlayer.fullscreen'),
    exitFullscreen: t('canvas.mediaPlayer.exitFullscreen'),
  }
}
