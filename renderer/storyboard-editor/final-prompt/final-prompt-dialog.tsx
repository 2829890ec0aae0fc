import { Undo2, X } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import type { AssetMentionOption } from '#schema/prompts/mentions/asset-mentions'
import { canUndoScriptShotPromptGeneration, isScriptShotPromptReady } from '#interface-rules/script-state/index'
import { AssetMentionEditor } from '../../asset-controls'
import { Button, Textarea } from '../../foundation/controls'
import {
  AlertDialog,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
  WithTooltip,
} from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { toIntlLocale } from '../../foundation/texts/locale'
import { useBeforeLeaving } from '../../foundation/use-before-leaving'
import { CardNotice } from '../../library/collections/card-notice'
import { ScriptDialogFooter } from '../script-dialog-footer'
import { useDialogText } from '../use-dialog-text'
import { isPromptOutdated, PromptStatusPill } from './prompt-status-pill'
import { type EditedPrompt, useFinalPromptEditor } from './use-final-prompt-editor'

export interface FinalPromptDialogProps extends EditedPrompt {
  /** What the name of the button goes on with that composes the prompt. */
  price: string
  /** No prompt may be composed now. Saving stays possible. */
  actionsDisabled: boolean
  /** The clip is made with another text. */
  hasOwnPrompt: boolean
  mentionOptions: readonly AssetMentionOption[]
  onClose: () => void
}

type PromptEditor = ReturnType<typeof useFinalPromptEditor>

/** The large editor of one shot's video prompt. Key it by the shot. */
export function FinalPromptDialog({ price, actionsDisabled, hasOwnPrompt, mentionOptions, onClose, ...edited }: FinalPromptDialogProps) {
  const { t, locale } = useI18n()
  const text = useDialogText()
  const { shot } = edited
  const editor = useFinalPromptEditor(edited)
  const { hasEdits, hasHeldResult, isGenerating, isSaving } = editor
  const [isConfirmingClose, setConfirmingClose] = useState(false)
  const isBusy = isGenerating || isSaving
  const title = text('prompts.promptEditorTitle', { shot: shot.index })
  const placeholder = text('prompts.promptEditorPlaceholder')
  const description = hasOwnPrompt ? 'promptEditorOwnPrompt' : isPromptOutdated(shot) ? 'outdatedReason' : 'promptEditorDescription'
  const requestClose = () => (hasEdits || isSaving ? setConfirmingClose(true) : onClose())

  // What was still being saved when the user asked to leave.
  const leave = useEffectEvent(onClose)
  const isSaved = !hasEdits && !isSaving && !editor.errorMessage
  useEffect(() => {
    if (isConfirmingClose && isSaved) leave()
  }, [isConfirmingClose, isSaved])

  useBeforeLeaving(() => {
    if (hasEdits) setConfirmingClose(true)
    return hasEdits
  })

  function nameMainAction() {
    if (hasEdits) return text('prompts.savePromptChanges')
    if (hasHeldResult || editor.isRetryingSave) return text('prompts.promptRetrySave')
    return text(isScriptShotPromptReady(shot) ? 'prompts.composeAgain' : 'prompts.generateOne') + price
  }

  return (
    <Dialog open onOpenChange={requestClose}>
      <DialogContent className="flex h-[85dvh] w-[85vw] max-w-none flex-col gap-4">
        <DialogHeader>
          <div className="flex items-center gap-3">
            <DialogTitle>{title}</DialogTitle>
            {!isGenerating && <PromptStatusPill shot={shot} composing={false} />}
          </div>
          <DialogDescription>{text(`prompts.${description}`)}</DialogDescription>
        </DialogHeader>
        <div className="relative flex min-h-0 flex-1">
          {isBusy ? (
            <Textarea readOnly aria-label={title} value={editor.text} placeholder={placeholder} className="flex-1 leading-relaxed" />
          ) : (
            <AssetMentionEditor
              autoFocus
              ariaLabel={title}
              value={editor.text}
              options={mentionOptions}
              placeholder={placeholder}
              emptyLabel={text('mentions.empty')}
              className="flex-1"
              contentClassName="pb-6"
              onChange={editor.change}
            />
          )}
          <span className="pointer-events-none absolute end-4 bottom-2 text-2xs text-fg-muted tabular-nums">
            {text('prompts.promptEditorCharacters', { count: editor.text.length.toLocaleString(toIntlLocale(locale)) })}
          </span>
        </div>
        <div className="flex items-center gap-2">
          <ScriptDialogFooter notices={<PromptNotice editor={editor} />} />
          {editor.errorMessage && !isGenerating && (
            <IconButton label={text('prompts.dismissPromptError')} icon={X} disabled={editor.isDismissing} onClick={editor.dismissError} />
          )}
          <span className="flex-1" />
          {canUndoScriptShotPromptGeneration(shot) && !hasEdits && (
            <IconButton label={text('prompts.undoPromptGeneration')} icon={Undo2} disabled={isBusy} onClick={editor.undo} />
          )}
          <Button type="button" variant="secondary" onClick={requestClose}>
            {t('common.actions.close')}
          </Button>
          <Button type="button" loading={isBusy} disabled={actionsDisabled && !hasEdits && !hasHeldResult} onClick={editor.submit}>
            {nameMainAction()}
          </Button>
        </div>
        <AlertDialog open={isConfirmingClose} onOpenChange={setConfirmingClose}>
          <AlertDialogContent>
            <AlertDialogHeader>
              <AlertDialogTitle>{text('prompts.exitConfirmTitle')}</AlertDialogTitle>
              <AlertDialogDescription>{text('prompts.exitConfirmDescription')}</AlertDialogDescription>
            </AlertDialogHeader>
            <AlertDialogFooter>
              <AlertDialogCancel>{text('prompts.exitConfirmCancel')}</AlertDialogCancel>
              <Button type="button" variant="danger" disabled={isSaving} onClick={onClose}>
                {text('prompts.exitConfirmAction')}
              </Button>
            </AlertDialogFooter>
          </AlertDialogContent>
        </AlertDialog>
      </DialogContent>
    </Dialog>
  )
}

function PromptNotice({ editor }: { editor: PromptEditor }) {
  const text = useDialogText()
  if (editor.isSaving || editor.isRetryingSave)
    return <CardNotice summary={text('notices.saving')} detail={text('prompts.promptResultSaving')} />
  if (editor.isGenerating)
    return <CardNotice summary={text('notices.generating')} detail={text('prompts.promptEditorGeneratingDescription')} />
  if (editor.errorMessage || editor.hasHeldResult) {
    const detail = editor.errorMessage || text('prompts.promptRetrySaveDescription')
    return <CardNotice tone="danger" summary={text(`notices.${editor.errorKind}`)} detail={detail} />
  }
  return editor.hasEdits && <CardNotice summary={text('notices.unsaved')} detail={text('prompts.promptEditorUnsavedDescription')} />
}

function IconButton({ label, icon: Icon, ...props }: { label: string; icon: typeof X; disabled: boolean; onClick: () => void }) {
  return (
    <WithTooltip tooltip={label}>
      <Button type="button" variant="ghostSecondary" size="icon" aria-label={label} {...props}>
        <Icon />
      </Button>
    </WithTooltip>
  )
}
