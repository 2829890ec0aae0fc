/*
 * Holds the state behind the asset editor: whether a save or a generation is being submitted,
 * which question is being asked, and which prompt applies. Saving and generating both go through
 * `submit`, which lets one run at a time and checks the name first. Closing goes through
 * `requestClose`, which asks about unsaved work, while `close` leaves at once and drops the
 * refinement. The result spreads the host's props and adds the derived values, so sections read
 * everything from one object.
 */
import { useEffect, useState } from 'react'
import { isGenerationRunning } from '#schema/canvas/generation-state/index'
import { trimEntityName } from '#schema/entity-names'
import { CLOUD_KIE_IMAGE_PROMPT_MAX_LENGTH, IMAGE_PROMPT_MAX_LENGTH } from '#schema/prompts/images/image-prompt'
import { localizeUserError } from '../foundation/errors'
import { useI18n } from '../foundation/texts/i18n'
import { interpolateMessage } from '../foundation/texts/interpolate-message'
import { appToast } from '../foundation/toasts'
import { useBeforeLeaving } from '../foundation/use-before-leaving'
import type { AssetWorkspaceEditorDrawerProps } from './editor-props'
import { useRefinement } from './use-refinement'

/** What every section of the editor gets: the host's props, and what follows from them and from the editor's own state. */
export type AssetEditor = ReturnType<typeof useAssetEditor>

type Question = 'unsaved' | 'removeFromScript'

export function useAssetEditor(props: AssetWorkspaceEditorDrawerProps) {
  const { open, kind, asset, form, isCreateMode, uploadedImage = false, actionBusy, requestCloseRef, onOpenChange } = props
  const { t } = useI18n()
  // Names one stay in the editor. For kind `character`, asset `ann`, not creating and open, it is
  // `character:ann:false:true`; closing changes the last part, so reopening is a change of session
  // too. A missing asset leaves its part empty.
  const sessionKey = [kind, asset?.id, isCreateMode, open].join(':')
  const isGenerating = isGenerationRunning({ status: props.generationStatus })
  const refinement = useRefinement(sessionKey, props.previewImageBlobHash, isGenerating)
  const [submitting, setSubmitting] = useState<'save' | 'generate' | null>(null)
  const [question, ask] = useState<Question | null>(null)
  const [session, setSession] = useState(sessionKey)
  // Setting state while rendering makes React render again before it shows anything, so a question
  // about the previous asset never appears over the next one. Storing the new key is what ends the
  // repetition.
  if (session !== sessionKey) {
    setSession(sessionKey)
    ask(null)
  }

  const name = trimEntityName(form.name)
  // Whoever adds somebody to a storyboard may mean the one that the World has.
  const isForStoryboard = isCreateMode && props.onRemoveFromScript !== undefined
  const takenNameMessage = isForStoryboard ? interpolateMessage(t('worlds.nameInWorld'), { name }) : t('common.validation.duplicateName')
  const isSubmitting = submitting !== null
  const isDirty = props.hasUnsavedChanges || refinement.isUnsent
  const ownOverride = uploadedImage ? null : (form.finalPromptOverride ?? null)
  // An instruction being typed goes before the stored override, and that before the preview. An
  // empty instruction still counts, because `??` passes over null and undefined alone: refine mode
  // starts with an empty prompt, not with the preview.
  const promptOverride = refinement.current?.instruction ?? ownOverride
  const prompt = promptOverride ?? props.promptPreview
  const promptMaxLength = props.generationMode === 'cloud' ? CLOUD_KIE_IMAGE_PROMPT_MAX_LENGTH : IMAGE_PROMPT_MAX_LENGTH

  // The common path of saving and generating. An empty name or a running submission ends it
  // silently; a taken name ends it with a warning.
  async function submit(action: 'save' | 'generate', run: () => Promise<void>) {
    if (isSubmitting || !name) return
    // Without a `validateName` prop the result is undefined, which counts as free. The outcome is
    // reported either way, so a name that has become free clears the earlier error.
    const isTaken = props.validateName?.(name) === false
    props.onNameErrorChange(isTaken)
    if (isTaken) return void appToast.warning(takenNameMessage)
    setSubmitting(action)
    try {
      await run()
    } catch (error) {
      appToast.errorFrom(error, localizeUserError(error, t, 'common.errors.requestFailed'))
    } finally {
      // Also runs after a failure; otherwise the editor would stay locked and could not be closed.
      setSubmitting(null)
    }
  }

  function close() {
    ask(null)
    refinement.forget()
    onOpenChange(false)
  }

  const save = () =>
    submit('save', async () => {
      // A falsy result keeps the editor open with its edits.
      if (await props.onSave()) close()
    })

  const generate = (cloudModelId: string | undefined) =>
    submit('generate', async () => {
      const { current } = refinement
      // The image that the instruction was written for goes along with it, so the request doesn't
      // depend on what is shown by the time it runs.
      const sent = current ? { baseBlobHash: current.baseBlobHash, instruction: current.instruction.trim() } : undefined
      // Refine mode with nothing typed, or just spaces, sends nothing. Outside refine mode `sent`
      // is undefined and the generation goes ahead.
      if (sent?.instruction === '') return
      // Marks the trimmed text that was sent, which is what the refinement compares with. Anything
      // typed while the request was under way differs from it and still counts as unsent.
      if (await props.onGenerateImage(ownOverride, sent, cloudModelId)) refinement.markSubmitted(sent?.instruction ?? '')
    })

  function requestClose() {
    // A save ends by closing. A generation doesn't, and a way out that waited for it would be taken at some later closing.
    if (submitting === 'generate') props.onCloseRequestCanceled?.()
    if (isSubmitting || props.saveLoading) return
    if (isDirty) ask('unsaved')
    else onOpenChange(false)
  }

  // Has no dependency list on purpose: `requestClose` reads this render's state, so the ref needs
  // the newest one after each render. An older one could miss that the form is dirty.
  useEffect(() => {
    if (!requestCloseRef) return
    requestCloseRef.current = requestClose
    return () => {
      requestCloseRef.current = null
    }
  })

  // Leaving the page raises the same question as closing. A closed editor reports false, even if
  // its form still differs.
  useBeforeLeaving(() => {
    if (open && isDirty) ask('unsaved')
    return open && isDirty
  })

  return {
    ...props,
    sessionKey,
    name,
    takenNameMessage,
    assetName: name || (asset?.name ?? ''),
    refinement,
    prompt,
    promptOverride,
    promptMaxLength,
    isPromptTooLong: prompt.length > promptMaxLength,
    /** An uploaded image has no prompt, so the visual description alone makes the next one. */
    isPromptHidden: uploadedImage && !refinement.current,
    isGenerating,
    isSubmitting,
    isSaving: submitting === 'save' || props.saveLoading === true,
    isDirty,
    isBusy: actionBusy || isSubmitting,
    isLocked: actionBusy || isSubmitting || isGenerating,
    question,
    ask,
    save,
    generate,
    close,
    requestClose,
  }
}
