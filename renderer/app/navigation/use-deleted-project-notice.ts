import { useEffect, useEffectEvent, useRef } from 'react'
import type { LocalProject } from '#schema/records/project'
import { useI18n } from '../../foundation/texts/i18n'
import { accountService } from '../../library/account/account-service'
import { wasDeletedHere } from '../../library/projects/stored-projects'
import { tellDeletedElsewhere } from '../../library/projects/tell-deleted-elsewhere'
import { accountKeyOf, type ActiveWorkspaceView } from './active-workspace-view'

/**
 * The open project may go while somebody works in it: with its folder, or by an agent or another device. Those of an account whose session
 * has ended are only out of reach.
 */
export function useDeletedProjectNotice(view: ActiveWorkspaceView, project: LocalProject | undefined, accountKey: string): void {
  const { t } = useI18n()
  const shown = useRef<LocalProject>(undefined)
  const tell = useEffectEvent(async ({ name }: LocalProject) => {
    // The page hears of another account later than of its projects.
    const account = await accountService()
      ?.getState()
      .catch(() => undefined)
    if (account && accountKeyOf(account) !== accountKey) return
    tellDeletedElsewhere(t, name)
  })
  const openId = view.kind === 'project' ? view.projectId : undefined
  useEffect(() => {
    const gone = project ? undefined : shown.current
    shown.current = project
    if (gone && gone.id === openId && !wasDeletedHere(gone.id)) void tell(gone)
  }, [project, openId])
}
