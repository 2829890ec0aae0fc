/*
 * Offers what an "@" can name and writes the chosen mentions into the draft. The candidates are
 * the queried catalogue merged with the draft's own mentions, and updateMentions looks ids up in
 * that same list, so a mention made earlier keeps its revision. Changes in the local store lead to
 * a new query after a short pause.
 */
import { useQuery } from '@tanstack/react-query'
import { useEffect, useMemo } from 'react'
import { isEqual } from '#schema/is-equal'
import type { AssetMentionOption } from '#schema/prompts/mentions/asset-mentions'
import type { AssistantMention } from '#schema/records/assistant-inputs'
import type { LocalStoreChange, LocalStoreScope } from '#schema/records/local-store-change'
import { type Translate, useI18n } from '../../foundation/texts/i18n'
import { mentionsQuery, useAssistantScope } from '../dock/assistant-queries'
import { useAssistantDockState, useDock } from '../dock/dock-state'
import { pinMentions } from './input-draft'

const MENTIONED_SCOPES: readonly LocalStoreScope[] = ['canvas', 'projects', 'worlds', 'assets', 'media_versions']
const QUIET_MS = 150

/** What an "@" can name, kept in step with the store. */
export function useAssistantMentions() {
  const { t } = useI18n()
  const dock = useDock()
  const scope = useAssistantScope()
  const { projectId } = scope
  const { data: catalogue, refetch } = useQuery(mentionsQuery(scope))
  const mentioned = useAssistantDockState(({ inputDraft }) => inputDraft.mentions)
  const candidates = useMemo(() => pinMentions(catalogue ?? [], mentioned), [catalogue, mentioned])

  // Each further change restarts the wait: changes at 0, 100 and 200 ms lead to one query at 350
  // ms.
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    const unsubscribe = window.tovan?.localStore.onDidChange((change) => {
      if (!concernsMentions(change, projectId)) return
      clearTimeout(timer)
      timer = setTimeout(() => void refetch(), QUIET_MS)
    })
    // Without clearing the timer, a query could still start after the project has changed or the
    // component has gone.
    return () => {
      clearTimeout(timer)
      unsubscribe?.()
    }
  }, [projectId, refetch])

  return {
    options: useMemo(() => candidates.map((mention) => toOption(mention, t)), [candidates, t]),
    refresh: () => void refetch(),
    updateMentions(this: void, references: readonly { id: string }[]) {
      // Follows the order of the references; an id without a candidate is dropped.
      const mentions = references.flatMap(({ id }) => candidates.find((candidate) => candidate.id === id) ?? [])
      const { inputDraft } = dock.getState()
      // The array above is new on each call. Storing an equal one would needlessly rebuild the
      // candidates and options.
      if (!isEqual(mentions, inputDraft.mentions)) dock.setState({ inputDraft: { ...inputDraft, mentions } })
    },
  }
}

/**
 * A change that names no project counts for this one. If it names one, or lists several, this
 * project must be among them.
 */
function concernsMentions({ scope, projectId: named, projectIds = [] }: LocalStoreChange, projectId: string): boolean {
  return (
    MENTIONED_SCOPES.includes(scope) && (named ?? projectId) === projectId && (projectIds.length === 0 || projectIds.includes(projectId))
  )
}

function toOption({ source, revision: _revision, blobHash: _blobHash, ...mention }: AssistantMention, t: Translate): AssetMentionOption {
  return {
    ...mention,
    source: source === 'canvas' ? 'canvas_node' : mention.kind === 'style' ? 'world_style' : 'world_asset',
    sourceLabel: t(`assistantRuntime.inputs.${source}`),
  }
}
