import { listExchangedWork } from '#interface-rules/canvas/work-replacements'
import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import { isOwnWorkBack, type OwnReplacedWork, takeDisplacedWork, takeOwnWork } from '#schema/canvas/replaced-work/index'
import { isGeneratedScript } from '#schema/production/generated-script'
import type { Translate } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { appToast } from '../../foundation/toasts'
import { localStore } from '../local-store'

interface Keeper {
  t: Translate
  project: { id: string }
}

interface KeptWork {
  work: OwnReplacedWork
  /** The canvas keeps it, for as long as what an outsider has put in its place stays. */
  isOnCanvas?: boolean
  /** Of the work, or once that is undone, of what had replaced it. */
  itemId: Promise<string | undefined>
  isUndone?: boolean
  /** What had replaced the work, while that is undone. */
  undone?: OwnReplacedWork | undefined
}

/** By project, like the undo steps that lead back to it: while the program runs. */
const keptWorks = new Map<string, KeptWork[]>()

/**
 * To be called before a step of the user's takes the place of what a node holds, or deletes a clip of its storyboard. The recycle bin has it
 * from then on: undo ends with the program.
 */
export function keepReplacedWork(keeper: Keeper, node: CanvasWindow | undefined, deletedShotId?: string): void {
  const work = node && takeOwnWork(node, deletedShotId)
  if (!work) return
  const { id } = keeper.project
  keptWorks.set(id, [...(keptWorks.get(id) ?? []), { work, itemId: putIntoRecycleBin(keeper, work) }])
}

/** Work that an undo has brought back changes places with what had replaced it, which the next edit would take from redo. */
export function followHistoryStep(keeper: Keeper, direction: 'undo' | 'redo', before: CanvasDocument, after: CanvasDocument): void {
  const isUndo = direction === 'undo'
  const [earlier, later] = isUndo ? [after, before] : [before, after]
  // The same may have been replaced several times, and each step has its own item.
  const ofStep = new Map<string, KeptWork>()
  const known = keptWorks.get(keeper.project.id) ?? []
  const works = isUndo ? [...known, ...listWorkBehindOutsiders(before, after, known)] : known
  keptWorks.set(keeper.project.id, works)
  for (const kept of works) {
    const { work, isUndone = false, undone } = kept
    if (isUndone === isUndo || !isOwnWorkBack(earlier, work) || isOwnWorkBack(later, work)) continue
    // What was edited since the undo is redone as well, and brings nothing back.
    if (undone && !isOwnWorkBack(later, undone)) continue
    const place = `${work.node.id} ${readDeletedClip(work)?.id ?? ''}`
    if (isUndo || !ofStep.has(place)) ofStep.set(place, kept)
  }
  for (const kept of ofStep.values()) {
    const { work, itemId } = kept
    const node = later.windows.find(({ id }) => id === work.node.id)
    const leaving = isUndo ? node && takeDisplacedWork(node, work) : kept.isOnCanvas ? undefined : work
    kept.isUndone = isUndo
    kept.undone = isUndo ? leaving : undefined
    kept.itemId = itemId.then(async (returned) => {
      const next = leaving && (await putIntoRecycleBin(keeper, leaving))
      await removeFromRecycleBin(returned)
      return next
    })
  }
}

/** What the user had until an agent, another device or a file replaced it, and what an undo has just brought back. */
function listWorkBehindOutsiders(before: CanvasDocument, after: CanvasDocument, known: readonly KeptWork[]): KeptWork[] {
  return listExchangedWork(before, after).flatMap((windowId) => {
    const node = after.windows.find(({ id }) => id === windowId)
    const work = node && takeOwnWork(node)
    const isKnown = known.some(
      (kept) => kept.work.node.id === windowId && kept.isOnCanvas && !kept.isUndone && isOwnWorkBack(after, kept.work),
    )
    return work && !isKnown && !isOwnWorkBack(before, work) ? { work, isOnCanvas: true, itemId: Promise.resolve(undefined) } : []
  })
}

async function putIntoRecycleBin({ t, project }: Keeper, work: OwnReplacedWork): Promise<string | undefined> {
  try {
    return await localStore()?.keepReplacedWork({ projectId: project.id, name: nameWork(t, work), work })
  } catch (error) {
    appToast.errorFrom(error, t('replacedWork.notKept'))
    return undefined
  }
}

async function removeFromRecycleBin(itemId: string | undefined): Promise<void> {
  if (itemId === undefined) return
  await localStore()
    ?.removeLocalRecycleBinItems({ itemIds: [itemId], skipSystemTrash: true })
    .catch((error: unknown) => console.warn('[TovanStudio] What an undo has brought back is still in the recycle bin.', error))
}

const readDeletedClip = ({ node: { data }, shotIds }: OwnReplacedWork) =>
  shotIds && isGeneratedScript(data.script) ? data.script.shots[0] : undefined

function nameWork(t: Translate, work: OwnReplacedWork): string {
  const { type, title } = work.node
  const clip = readDeletedClip(work)
  if (clip) return interpolateMessage(t('replacedWork.clip'), { title, clip: clip.index })
  return interpolateMessage(t(type === 'video-generation' ? 'replacedWork.ownPrompt' : 'replacedWork.earlier'), { title })
}
