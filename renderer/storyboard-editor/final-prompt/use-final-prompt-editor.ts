import { useEffect, useRef, useState } from 'react'
import type { GeneratedScriptMentionRef, GeneratedScriptShot } from '#schema/production/generated-script'
import type { AssetMentionReference } from '#schema/prompts/mentions/asset-mentions'
import { toGeneratedScriptMentionRefs } from '#schema/scripts/mentions/stored-mention-refs'
import { localizeGenerationError, localizeUserError } from '../../foundation/errors'
import { useI18n } from '../../foundation/texts/i18n'
import type { MessageKey } from '../../foundation/texts/messages'
import { findUnsavedText, keepUnsavedText, type TextDraft } from '../unsaved-texts'
import { getSavedFinalPromptText } from './saved-final-prompt'

/** Each ends when the shot is stored, and rejects when it fails. */
export interface ShotPromptActions {
  onGenerateShotPrompt: (shotId: string) => Promise<unknown>
  onSaveShotPrompt: (
    shotId: string,
    text: string,
    mentionRefs: GeneratedScriptMentionRef[],
    /** Another prompt has been stored since the user began to type. */
    options: { isOverUnseen: boolean },
  ) => Promise<unknown>
  onUndoShotPrompt: (shotId: string) => Promise<unknown>
  onDismissShotPromptError: (shotId: string) => Promise<unknown>
}

export interface EditedPrompt {
  shot: GeneratedScriptShot
  composing: boolean
  /** The shot's error, unless the user has dismissed it. */
  visibleError: string | undefined
  actions: ShotPromptActions
}

const STORAGE_FAILURE = 'common.errors.storageUnavailable'
const COMPOSITION_FAILURE = 'canvas.scriptDialog.prompts.compositionFailed'

const FAILURES = {
  save: { kind: 'saveFailed', fallback: STORAGE_FAILURE },
  undo: { kind: 'operationFailed', fallback: STORAGE_FAILURE },
  dismiss: { kind: 'operationFailed', fallback: STORAGE_FAILURE },
  compose: { kind: 'promptFailed', fallback: COMPOSITION_FAILURE },
  retrySave: { kind: 'saveFailed', fallback: COMPOSITION_FAILURE },
} as const satisfies Record<string, { kind: string; fallback: MessageKey }>

type Operation = keyof typeof FAILURES

/** Shows the stored prompt for as long as there is no draft, so a result that arrives never replaces unsaved typing. */
export function useFinalPromptEditor({ shot, composing, visibleError, actions }: EditedPrompt) {
  const { t } = useI18n()
  const saved = getSavedFinalPromptText(shot)
  const [draft, setDraft] = useState(() => findUnsavedText(shot.id))
  const [running, setRunning] = useState<Operation>()
  const [failure, setFailure] = useState<{ operation: Operation; message: string }>()
  // A second click comes before the first one's state is drawn.
  const isBusy = useRef(false)
  const baseline = useRef<{ saved: string; mentions: string }>(undefined)
  const hasHeldResult = shot.finalPromptError?.startsWith('[PROMPT_RESULT_SAVE_FAILED]') ?? false

  useEffect(() => keepUnsavedText(shot.id, draft), [shot.id, draft])

  async function run(operation: Operation, act: () => Promise<unknown>) {
    if (isBusy.current || composing) return
    isBusy.current = true
    setRunning(operation)
    setFailure(undefined)
    try {
      await act()
    } catch (error) {
      setFailure({ operation, message: localizeUserError(error, t, FAILURES[operation].fallback) })
    } finally {
      isBusy.current = false
      setRunning(undefined)
    }
  }

  function change(text: string, references: AssetMentionReference[]) {
    if (isBusy.current || composing) return
    // The editor's first report of the saved text is no edit, whatever it finds mentioned there.
    if (baseline.current?.saved !== saved) {
      baseline.current = { saved, mentions: signMentions(text === saved ? references : (shot.finalPromptMentionRefs ?? [])) }
    }
    const isAsSaved = text === saved && signMentions(references) === baseline.current.mentions
    setDraft((draft) => (isAsSaved ? undefined : { text, references, begunWith: draft?.begunWith ?? saved }))
  }

  async function save({ text, references, begunWith }: TextDraft) {
    await actions.onSaveShotPrompt(shot.id, text, toGeneratedScriptMentionRefs(references), { isOverUnseen: begunWith !== saved })
    baseline.current = undefined
    setDraft(undefined)
  }

  return {
    text: draft?.text ?? saved,
    hasEdits: draft !== undefined,
    isGenerating: composing || running === 'compose' || running === 'retrySave',
    isSaving: running === 'save' || running === 'undo',
    isRetryingSave: running === 'retrySave',
    isDismissing: running === 'dismiss',
    hasHeldResult,
    errorKind: failure ? FAILURES[failure.operation].kind : hasHeldResult ? ('saveFailed' as const) : ('promptFailed' as const),
    errorMessage: failure?.message ?? (visibleError && localizeGenerationError(visibleError, undefined, t)),
    change,
    submit(this: void) {
      if (draft) void run('save', () => save(draft))
      else void run(hasHeldResult ? 'retrySave' : 'compose', () => actions.onGenerateShotPrompt(shot.id))
    },
    undo: () => void run('undo', () => actions.onUndoShotPrompt(shot.id)),
    dismissError: () => void run('dismiss', async () => visibleError && actions.onDismissShotPromptError(shot.id)),
  }
}

function signMentions(references: readonly Pick<AssetMentionReference, 'id' | 'scriptAssetId'>[]): string {
  return references.map(({ id, scriptAssetId }) => scriptAssetId ?? id).join('\n')
}
