import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect, useEffectEvent } from 'react'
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

  const isIncomplete = status === 'incomplete'
  const isArriving = status === 'arriving'
  useEffect(() => {
    return window.tovan?.localStore.onDidChange(({ scope, entityId }) => {
      if (scope === 'assets' && entityId) noteArrivedMedia(entityId)
    })
  }, [])
  const tell = useEffectEvent(() => {
    if (isArriving) appToast.info(t('worlds.sync.projectArriving'), { id: NOTICE_ID, duration: 10_000 })
    else appToast.warning(t('worlds.sync.projectIncomplete'), { id: NOTICE_ID, duration: 10_000 })
  })
  useEffect(() => {
    if (!isIncomplete && !isArriving) return
    tell()
    return () => {
      appToast.dismiss(NOTICE_ID)
    }
  }, [isIncomplete, isArriving, projectId])
  return null
}
