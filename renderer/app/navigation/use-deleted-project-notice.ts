import { useEffect, useEffectEvent, useRef } from 'react'
import type { LocalProject } from '#schema/records/project'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { appToast } from '../../foundation/toasts'
import { wasDeletedHere } from '../../library/projects/stored-projects'
import type { ActiveWorkspaceView } from './active-workspace-view'

/** The open project may go while somebody works in it: with its folder, or by an agent or another device. */
export function useDeletedProjectNotice(view: ActiveWorkspaceView, project: LocalProject | undefined): void {
  const { t } = useI18n()
  const shown = useRef<LocalProject>(undefined)
  const tell = useEffectEvent(({ name }: LocalProject) =>
    appToast.info(interpolateMessage(t('projects.deletedElsewhere'), { name }), { duration: Number.POSITIVE_INFINITY }),
  )
  const openId = view.kind === 'project' ? view.projectId : undefined
  useEffect(() => {
    const gone = project ? undefined : shown.current
    shown.current = project
    if (gone && gone.id === openId && !wasDeletedHere(gone.id)) tell(gone)
  }, [project, openId])
}
