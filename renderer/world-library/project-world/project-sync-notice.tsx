import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect, useEffectEvent, useRef } from 'react'
import { appToast } from '../../foundation/toasts'
import { useI18n } from '../../foundation/texts/i18n'
import { noteArrivedMedia } from '../../nodes/media/arrived-media'
import { useEditorState } from '../../workbench/editor/editor-context'

const NOTICE_ID = 'project-sync-incomplete'

const NOTICES = { arriving: 'projectArriving', incomplete: 'projectIncomplete', oversized: 'projectOversized' } as const
type Notice = (typeof NOTICES)[keyof typeof NOTICES]

/** The projects of which the user has read since the start that the cloud has no room for them. */
const readOversized = new Set<string>()

/** Tells whoever opens a project that this device or the account's others don't have all of it. */
export function ProjectSyncNotice() {
  const sync = window.tovan?.sync
  const { t } = useI18n()
  const cache = useQueryClient()
  const projectId = useEditorState((state) => state.project.id)
  const queryKey = ['personal-sync', 'project-status', projectId]
  const { data: status } = useQuery({ queryKey, queryFn: () => sync?.getEntityStatus('project', projectId) ?? 'local_only' })
  const refresh = useEffectEvent(() => void cache.invalidateQueries({ queryKey }))
  useEffect(() => sync?.onDidChange(() => refresh()), [sync])

  useEffect(() => {
    return window.tovan?.localStore.onDidChange(({ scope, entityId }) => {
      if (scope === 'assets' && entityId) noteArrivedMedia(entityId)
    })
  }, [])
  const tell = useEffectEvent((notice: Notice) => {
    const text = t(`worlds.sync.${notice}`)
    if (notice === 'projectArriving') appToast.info(text, { id: NOTICE_ID, duration: 10_000 })
    else if (notice === 'projectIncomplete') appToast.warning(text, { id: NOTICE_ID, duration: 10_000 })
    // All that is written from now on is on this device alone, so it stays until it is read.
    else if (!readOversized.has(projectId)) {
      const cancel = { label: t('common.actions.close'), onClick: () => void readOversized.add(projectId) }
      appToast.warning(text, { id: NOTICE_ID, duration: Number.POSITIVE_INFINITY, cancel })
    }
  })
  /** Each push changes the status for a while, and what the user has read would come back every time. */
  const told = useRef(new Set<Notice>())
  const forget = useEffectEvent(() => {
    appToast.dismiss(NOTICE_ID)
    told.current.delete('projectIncomplete')
    told.current.delete('projectOversized')
    readOversized.delete(projectId)
  })
  useEffect(() => {
    if (!status) return
    if (status === 'synced') forget()
    const notice = status in NOTICES ? NOTICES[status as keyof typeof NOTICES] : undefined
    if (!notice || told.current.has(notice)) return
    told.current.add(notice)
    tell(notice)
  }, [status])
  useEffect(() => {
    const notices = told.current
    return () => {
      appToast.dismiss(NOTICE_ID)
      notices.clear()
    }
  }, [projectId])
  return null
}
