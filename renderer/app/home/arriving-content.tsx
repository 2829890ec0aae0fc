/*
 * Shows a waiting notice while the sync bridge says that more is to come. The answer is kept as a
 * query, and a change reported by the bridge makes it stale, so that it is asked for again.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect, useEffectEvent } from 'react'
import { Spinner } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { AppearLate } from '../../library/appear-late'

const QUERY_KEY = ['personal-sync', 'more-to-come']

/** On a new computer, the library would look as if the account had lost what is still to come. */
export function ArrivingContent() {
  const sync = window.tovan?.sync
  const { t } = useI18n()
  const cache = useQueryClient()
  // Without a bridge the answer is false, as a query must not give undefined.
  const { data: hasMoreToCome } = useQuery({ queryKey: QUERY_KEY, queryFn: () => sync?.hasMoreToCome() ?? false })
  const refresh = useEffectEvent(() => void cache.invalidateQueries({ queryKey: QUERY_KEY }))
  // What onDidChange returns serves as the effect's cleanup.
  useEffect(() => sync?.onDidChange(() => refresh()), [sync])
  if (!hasMoreToCome) return null
  return (
    <AppearLate>
      <p role="status" className="home-notice flex items-center gap-3 rounded-lg bg-card2 p-4">
        <Spinner size={16} className="shrink-0 text-fg-secondary" />
        {t('appShell.hero.arriving')}
      </p>
    </AppearLate>
  )
}
