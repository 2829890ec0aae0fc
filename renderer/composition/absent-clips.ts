import type { CompositionClip } from '#schema/canvas/composition/composition-clip'
import type { FileAbsence } from '#schema/records/sync-operation'
import type { AbsentFiles } from '../foundation/media'
import type { Translate } from '../foundation/texts/i18n'
import { interpolateMessage } from '../foundation/texts/interpolate-message'

/** Undefined when the files of all clips are here. */
export function formatAbsentClips(clips: readonly CompositionClip[], absent: AbsentFiles, t: Translate): string | undefined {
  const list = (absence: FileAbsence) => {
    const labels = clips
      .filter(({ blobHash }) => absent[blobHash] === absence)
      .map(({ label }) => label || t('canvas.compositionDialog.clip'))
    const names = [...new Set(labels)].join(t('common.listSeparator'))
    return names ? [interpolateMessage(t(`canvas.compositionDialog.blockers.${absence}`), { names })] : []
  }
  return [...list('coming'), ...list('unsent')].join('\n') || undefined
}
