import type { Outsider } from '#schema/canvas/replaced-work/index'
import { localizeUserError } from '../../foundation/errors'
import type { Translate } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { appToast } from '../../foundation/toasts'

export interface ReplacedWork {
  by: Exclude<Outsider, 'agent'>
  /** Of the nodes and assets in which it was. */
  names: readonly string[]
  bringBack: () => unknown
}

const MOST_NAMED = 3

/** What the notice about each outsider tells of for as long as it is shown. */
const told = new Map<ReplacedWork['by'], ReplacedWork[]>()

/**
 * Tells the user that somebody else has replaced their work, and offers it back. A synchronisation changes canvas and World one after the
 * other: that is one notice. It stays, since the user may sit at the other
 * computer.
 */
export function tellReplacedWork(t: Translate, work: ReplacedWork): void {
  const { by } = work
  const works = [...(told.get(by) ?? []), work]
  told.set(by, works)
  const forget = () => void told.delete(by)
  appToast.info(interpolateMessage(t(`replacedWork.by.${by}`), { names: listNames(t, works) }), {
    id: `replaced-work:${by}`,
    duration: by === 'device' ? Number.POSITIVE_INFINITY : 15_000,
    description: t('replacedWork.hint'),
    action: {
      label: t('replacedWork.bringBack'),
      onClick() {
        forget()
        void bringBack(t, works)
      },
    },
    cancel: { label: t('common.actions.close'), onClick: forget },
    onDismiss: forget,
    onAutoClose: forget,
  })
}

/** What can't come back, as to an asset that was deleted since, keeps nothing else away. */
async function bringBack(t: Translate, works: readonly ReplacedWork[]): Promise<void> {
  for (const work of works) {
    try {
      await work.bringBack()
    } catch (error) {
      appToast.errorFrom(error, t('replacedWork.failed'), { id: 'replaced-work:failed', description: localizeUserError(error, t) })
    }
  }
}

function listNames(t: Translate, works: readonly ReplacedWork[]): string {
  const names = [...new Set(works.flatMap((work) => work.names))]
  const shown = names.slice(0, MOST_NAMED).map((name) => interpolateMessage(t('replacedWork.name'), { name }))
  const list = shown.reduce((before, name) => interpolateMessage(t('replacedWork.names'), { names: before, name }))
  const count = names.length - shown.length
  return count > 0 ? interpolateMessage(t('replacedWork.more'), { names: list, count }) : list
}
