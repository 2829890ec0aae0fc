import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { type OwnReplacedWork, takeOwnWork } from '#schema/canvas/replaced-work/index'
import { isGeneratedScript } from '#schema/production/generated-script'
import type { Translate } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { appToast } from '../../foundation/toasts'
import { localStore } from '../local-store'

/**
 * To be called before a step of the user's takes the place of what a node holds, or deletes a clip of its storyboard. The recycle bin has it
 * from then on: undo ends with the program.
 */
export function keepReplacedWork(
  { t, project }: { t: Translate; project: { id: string } },
  node: CanvasWindow | undefined,
  deletedShotId?: string,
): void {
  const work = node && takeOwnWork(node, deletedShotId)
  if (!work) return
  localStore()
    ?.keepReplacedWork({ projectId: project.id, name: nameWork(t, work), work })
    .catch((error: unknown) => appToast.errorFrom(error, t('replacedWork.notKept')))
}

function nameWork(t: Translate, { node: { type, title, data }, shotIds }: OwnReplacedWork): string {
  const [clip] = shotIds && isGeneratedScript(data.script) ? data.script.shots : []
  if (clip) return interpolateMessage(t('replacedWork.clip'), { title, clip: clip.index })
  return interpolateMessage(t(type === 'video-generation' ? 'replacedWork.ownPrompt' : 'replacedWork.earlier'), { title })
}
