/*
 * Lists the project's conversations page by page and restores the one that is clicked. The query
 * reads pages from the agent runtime by offset, and the restored state goes to onRestore, which
 * decides what happens with it. While a request runs or a restoration is under way, the entries
 * are disabled, so two can't be started side by side.
 */
import { useInfiniteQuery, useMutation } from '@tanstack/react-query'
import type { AssistantConversation } from '#schema/records/assistant-conversation'
import { isAgentId } from '#schema/records/assistant-engines'
import { Button, Skeleton } from '../../foundation/controls'
import { CutText } from '../../foundation/page-chrome/cut-text'
import { useI18n } from '../../foundation/texts/i18n'
import { toIntlLocale } from '../../foundation/texts/locale'
import { agentRuntime } from '../agent-runtime'
import { useAssistantScope } from '../dock/assistant-queries'
import { engineName } from '../engines/route-choice'

interface AssistantHistoryProps {
  activeId: string | undefined
  running: boolean
  onRestore: (state: AssistantConversation) => Promise<void>
}

export function AssistantHistory({ activeId, running, onRestore }: AssistantHistoryProps) {
  const { t, locale } = useI18n()
  const { projectId, scopeKey } = useAssistantScope()
  // With a gcTime of 0 the pages leave the cache once the list is closed, so opening it again
  // loads them anew instead of showing old titles and times.
  const history = useInfiniteQuery({
    queryKey: ['assistant-history', scopeKey, projectId],
    queryFn: ({ pageParam }) => agentRuntime().history(projectId, pageParam),
    initialPageParam: 0,
    // An undefined offset marks the last page: hasNextPage turns false and the button for more
    // disappears.
    getNextPageParam: ({ nextOffset }) => nextOffset,
    gcTime: 0,
  })
  // The mutation waits for the promise of onRestore. The entries stay disabled until the state has
  // been taken over, and a rejection there shows the same alert as a failed restoration.
  const restore = useMutation({ mutationFn: (id: string) => agentRuntime().restore(projectId, id), onSuccess: onRestore })
  // Stays undefined until a page has arrived, so the text for an empty history doesn't appear
  // while loading or after a failed first read.
  const items = history.data?.pages.flatMap((page) => page.items)
  const time = new Intl.DateTimeFormat(toIntlLocale(locale), { month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' })

  // One alert serves both failures. This clears the failed restoration and reads the list again,
  // but doesn't repeat the restoration: the user clicks the entry once more.
  function retry() {
    restore.reset()
    void history.refetch()
  }

  return (
    <section aria-label={t('assistantRuntime.history')} className="min-h-0 flex-auto space-y-1 overflow-y-auto px-2 pb-3 text-xs">
      <p className="px-2 pb-1 text-fg-muted">{t('assistantRuntime.historyHint')}</p>
      {running && <p className="px-2 pb-1 text-fg-warn">{t('assistantRuntime.historyBusy')}</p>}
      {history.isPending && <Skeleton className="mx-2 h-12" />}
      {(history.isError || restore.isError) && (
        <p role="alert" className="flex items-center justify-between gap-3 px-2 text-fg-danger">
          {t('assistantRuntime.historyError')}
          <Button variant="secondary" size="sm" onClick={retry}>
            {t('assistantRuntime.retry')}
          </Button>
        </p>
      )}
      {items?.length === 0 && <p className="py-6 text-center text-fg-secondary">{t('assistantRuntime.historyEmpty')}</p>}
      {items?.map(({ id, title, engine, updatedAt }) => (
        <Button
          key={id}
          variant="none"
          aria-current={id === activeId}
          disabled={running || restore.isPending}
          className="block w-full rounded-md px-2 py-1.5 text-left -outline-offset-2 enabled:hover:bg-fill-hover disabled:text-fg-muted aria-[current=true]:bg-card4 aria-[current=true]:text-accent"
          onClick={() => restore.mutate(id)}
        >
          <CutText className="text-sm">{title || t('assistantRuntime.newChat')}</CutText>
          <span className="text-2xs text-fg-muted">
            {isAgentId(engine) ? engineName(engine, [], t) : engine} ·{' '}
            <time dateTime={new Date(updatedAt).toISOString()}>{time.format(updatedAt)}</time>
          </span>
        </Button>
      ))}
      {history.hasNextPage && (
        <Button
          variant="ghostSecondary"
          size="sm"
          className="w-full"
          loading={history.isFetchingNextPage}
          onClick={() => void history.fetchNextPage()}
        >
          {t('assistantRuntime.historyMore')}
        </Button>
      )}
    </section>
  )
}
