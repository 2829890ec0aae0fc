import type { Translate } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'

export function formatScriptVideoNodeTitle(index: number, t: Translate): string {
  return interpolateMessage(t('canvas.scriptDialog.videoCreation.nodeTitle'), { index })
}
