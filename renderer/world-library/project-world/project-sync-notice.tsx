import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect, useEffectEvent, useRef } from 'react'
import { appToast } from '../../foundation/toasts'
import { useI18n } from '../../foundation/texts/i18n'
import { noteArrivedMedia } from '../../nodes/media/arrived-media'
import { useEditorState } from '../../workbench/editor/editor-context'

const NOTICE_ID = 'project-sync-incomplete'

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
  const tell = useEffectEvent((notice: 'projectArriving' | 'projectIncomplete') => {
    const kind = notice === 'projectArriving' ? 'info' : 'warning'
    appToast[kind](t(`worlds.sync.${notice}`), { id: NOTICE_ID, duration: 10_000 })
  })
  /** Each push changes the status for a while, and what the user has read would come back every time. */
  const told = useRef(new Set<string>())
  useEffect(() => {
    if (status === 'synced') {
      appToast.dismiss(NOTICE_ID)
      told.current.delete('projectIncomplete')
    }
    const notice = status === 'arriving' ? 'projectArriving' : status === 'incomplete' ? 'projectIncomplete' : undefined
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
