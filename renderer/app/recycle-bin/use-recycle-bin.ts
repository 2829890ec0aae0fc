/*
 * Brings the bin's list, the selection, both mutations and the pending requests together in one
 * object for the page, the list and the dialogs. A restore runs at once unless something else in
 * the bin has to come back first; then it waits in parentRequest for confirmParents. A removal
 * waits in removal for confirmRemoval in each case. Both end in report, which keeps the failed
 * items selected and shows a toast. Answers and errors that arrive after the folder has changed
 * are dropped by isCurrent.
 */
import { useMemo, useState } from 'react'
import type { RecycleBinBatchResult, RecycleBinItem } from '#bridge/local-store/workspace-folder'
import { useI18n } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import { useHomeSelection } from '../../library/collections/use-home-selection'
import { useProjectStateQuery } from '../../library/projects/project-queries'
import { useWorldsQuery } from '../../library/worlds/world-queries'
import { createRecycleBinGroups } from './recycle-bin-groups'
import { useRecycleBinItemsQuery, useRemoveRecycleBinItemsMutation, useRestoreRecycleBinItemsMutation } from './recycle-bin-queries'
import { expandRecycleBinRemoval, findRecycleBinRestoreParents, orderRecycleBinRestore } from './recycle-bin-relations'
import { type BatchKind, type RecycleBinReport, reportRecycleBinBatch } from './recycle-bin-report'

/**
 * One shared array, so that items keeps its identity while there is no data and the memos that
 * depend on it are not computed again on each render.
 */
const NO_ITEMS: RecycleBinItem[] = []

/**
 * Holds the ids as they were asked for; the children that go with them are worked out in removed.
 */
export interface RemovalRequest {
  ids: readonly string[]
  emptiesBin: boolean
}

export interface ParentRequest {
  /** To be restored together with their parents. */
  ids: readonly string[]
  parents: readonly RecycleBinItem[]
  missing: readonly RecycleBinItem[]
}

export interface RecycleBinScope {
  /** Stands for the folder and its workspace. */
  key: string
  /** Changes with every scan of the folder. */
  revision: string | null
  /** False once another folder has taken its place: what is answered for the old one says nothing any more. */
  isCurrent: () => boolean
}

/** What the recycle bin holds, what is selected in it, and everything that can be done with that. */
export function useRecycleBin({ key, revision, isCurrent }: RecycleBinScope) {
  const { t } = useI18n()
  const list = useRecycleBinItemsQuery(revision, key)
  const items = list.data ?? NO_ITEMS
  const groups = useMemo(() => createRecycleBinGroups(items, t), [items, t])
  // Follows the order of the groups on screen, not the order in which the store lists the items.
  const orderedIds = useMemo(() => groups.flatMap((group) => group.items.map(({ id }) => id)), [groups])
  const selection = useHomeSelection(orderedIds)

  const projects = useProjectStateQuery()
  const worlds = useWorldsQuery()
  const restoring = useRestoreRecycleBinItemsMutation()
  const removing = useRemoveRecycleBinItemsMutation()
  const busy = restoring.isPending || removing.isPending
  // Without the projects and Worlds it cannot be told whether a parent still exists, so restoring
  // waits for both queries. Removing does not need them.
  const canRestore = !busy && projects.isSuccess && worlds.isSuccess

  const [feedback, setFeedback] = useState<RecycleBinReport | null>(null)
  const [removal, setRemoval] = useState<RemovalRequest | null>(null)
  const [skipSystemTrash, setSkipSystemTrash] = useState(false)
  const [parentRequest, setParentRequest] = useState<ParentRequest | null>(null)
  // Worked out from the current list, so it follows a refetch while the request is open. Asking
  // for the project Film with its deleted node Shot gives Shot, then Film.
  const removed = useMemo(() => (removal ? expandRecycleBinRemoval(items, removal.ids) : NO_ITEMS), [items, removal])

  function report(result: RecycleBinBatchResult, kind: BatchKind): RecycleBinReport {
    const outcome = reportRecycleBinBatch(result, kind, items, t)
    selection.update(new Set(outcome.failedIds))
    // A batch without lines leaves only its toast, and also clears the notice of an earlier batch.
    setFeedback(outcome.lines.length > 0 ? outcome : null)
    if (outcome.failedIds.length > 0) appToast.error(outcome.message)
    else appToast.success(outcome.message)
    return outcome
  }

  async function restore(ids: readonly string[], missing: readonly RecycleBinItem[]) {
    if (!canRestore) return
    const sent = orderRecycleBinRestore(items, ids).map(({ id }) => id)
    try {
      // When each requested item has lost its parent, nothing is left to send. The empty result
      // skips the store but still goes on to the report.
      const result = sent.length > 0 ? await restoring.mutateAsync(sent) : { items: [], failures: [] }
      if (!isCurrent()) return
      // Items without a parent were not sent; they join the failures here so that the user learns
      // why they stayed.
      const lost = missing.map(({ id }) => ({ id, message: t('recycleBin.messages.parentMissing') }))
      report({ items: result.items, failures: [...result.failures, ...lost] }, 'restore')
      // Reached only if the call did not throw. After an error the request stays open and can be
      // confirmed again.
      setParentRequest(null)
    } catch (error) {
      if (isCurrent()) appToast.errorFrom(error, t('recycleBin.messages.restoreFailed'))
    }
  }

  return {
    list,
    items,
    groups,
    orderedIds,
    selection,
    busy,
    canRestore,
    removePending: removing.isPending,
    feedback,
    parentsFailed: projects.isError || worlds.isError,
    readParentsAgain: () => void Promise.all([projects.refetch(), worlds.refetch()]),

    requestRestore: (requestedIds: readonly string[]) => {
      // Past this check both queries have succeeded, so their data can be read below without a
      // test.
      if (!canRestore) return
      const activeIds = (entities: readonly { id: string }[]) => new Set(entities.map(({ id }) => id))
      const { parents, missing } = findRecycleBinRestoreParents(
        items,
        requestedIds,
        activeIds(projects.data.projects),
        activeIds(worlds.data),
      )
      // With three items asked for and one whose project is gone, two ids go on to the restore and
      // the third travels in missing, to be reported as failed.
      const ids = requestedIds.filter((id) => !missing.some((item) => item.id === id))
      if (parents.length > 0) setParentRequest({ ids, parents, missing })
      else void restore(ids, missing)
    },
    parentRequest,
    confirmParents: () => {
      if (!parentRequest) return
      const { ids, parents, missing } = parentRequest
      // The order does not matter here, since restore sorts parents before children itself.
      void restore([...parents.map(({ id }) => id), ...ids], missing)
    },
    // While a batch runs, the left side is true and the request stays as it is.
    cancelParents: () => busy || setParentRequest(null),

    requestRemove: (ids: readonly string[], emptiesBin = false) => {
      if (busy) return
      // Starts from false for each request, so a choice made for one removal does not carry over
      // to the next.
      setSkipSystemTrash(false)
      setRemoval({ ids, emptiesBin })
    },
    removal,
    /** Everything that goes, with what lay inside the requested items. */
    removed,
    skipSystemTrash,
    setSkipSystemTrash,
    confirmRemoval: async () => {
      if (busy || removed.length === 0) return
      try {
        const result = await removing.mutateAsync({ itemIds: removed.map(({ id }) => id), skipSystemTrash })
        if (!isCurrent()) return
        const { failedIds } = report(result, 'remove')
        // What failed becomes the next request, so it can be tried again without a new selection.
        // It is no longer a request to empty the bin, hence the false. Without failures the
        // request is closed.
        setRemoval(failedIds.length > 0 ? { ids: failedIds, emptiesBin: false } : null)
      } catch (error) {
        if (isCurrent()) appToast.errorFrom(error, t('recycleBin.messages.removeFailed'))
      }
    },
    cancelRemoval: () => busy || setRemoval(null),
  }
}

export type RecycleBin = ReturnType<typeof useRecycleBin>
