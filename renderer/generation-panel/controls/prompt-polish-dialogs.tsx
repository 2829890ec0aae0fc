/*
 * Provides the two dialogs around polishing a video prompt: one asks before the first polish, the
 * other shows the result beside the original for editing, polishing again or using. Neither stores
 * or sends anything itself; they hand the trimmed text or a bare signal to their callbacks. In the
 * cloud both show a price and block a polish that has none or can't be paid. The review dialog
 * also keeps a local draft, which it reconciles with each new result that comes in through its
 * props.
 */
import { useState } from 'react'
import type { VideoPromptPolishPricing } from '#schema/generation/cloud-account'
import { VIDEO_PROMPT_MAX_LENGTH } from '#schema/prompts/video/video-prompt-length'
import { Button, Field, Textarea } from '../../foundation/controls'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../foundation/overlays'
import { useUnsavedQuestion } from '../../foundation/overlays/use-unsaved-question'
import { useI18n } from '../../foundation/texts/i18n'
import { ButtonCreditCost } from './button-credit-cost'
import { resolveVideoPromptPolishCredits } from './prompt-polish-price'

interface PolishDialogProps {
  open: boolean
  /** Polishing costs credits there. */
  cloud: boolean
  onOpenChange: (open: boolean) => void
}

interface PromptPolishRequestDialogProps extends PolishDialogProps {
  /**
   * Undefined means that no price is known: in the cloud the button then shows a dash and stays
   * disabled. Outside the cloud this and insufficientCredits have no effect.
   */
  credits: number | undefined
  insufficientCredits: boolean
  onSubmit: () => void
}

export function PromptPolishRequestDialog({
  open,
  cloud,
  credits,
  insufficientCredits,
  onOpenChange,
  onSubmit,
}: PromptPolishRequestDialogProps) {
  const { t } = useI18n()
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{t('canvas.prompt.optimization.requestTitle')}</DialogTitle>
          <DialogDescription className="sr-only">{t('canvas.prompt.optimization.requestDescription')}</DialogDescription>
        </DialogHeader>
        <DialogFooter>
          <Button type="button" variant="ghost" onClick={() => onOpenChange(false)}>
            {t('common.actions.cancel')}
          </Button>
          <Button
            type="button"
            disabled={cloud && (credits === undefined || insufficientCredits)}
            onClick={() => {
              // Closes before it submits, so the dialog doesn't wait for the result.
              onOpenChange(false)
              onSubmit()
            }}
          >
            {t('canvas.prompt.optimization.start')}
            {cloud && (credits === undefined ? <span aria-hidden>—</span> : <ButtonCreditCost credits={credits} />)}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

interface PromptOptimizationReviewDialogProps extends PolishDialogProps {
  originalPrompt: string
  optimizedPrompt: string
  /**
   * Without pricing, a cloud user can't polish again but can still use or discard the text.
   */
  polishPricing: VideoPromptPolishPricing | null | undefined
  balanceCredits: number | null
  /**
   * While true, the field is read-only and the buttons to discard and use are disabled, so the
   * draft can't drift from the text that was sent.
   */
  polishing: boolean
  onDiscard: () => void
  onPolishAgain: (text: string) => void
  onUse: (text: string) => void
}

/** The polished prompt beside the user's own, which stays the node's until they choose. */
export function PromptOptimizationReviewDialog({
  open,
  originalPrompt,
  optimizedPrompt,
  cloud,
  polishPricing,
  balanceCredits,
  polishing,
  onOpenChange,
  ...actions
}: PromptOptimizationReviewDialogProps) {
  const { t } = useI18n()
  /** Until the user writes, the field follows what is stored. */
  const [written, setWritten] = useState<string>()
  // The last result that this component has dealt with, kept to notice when the prop changes.
  const [seen, setSeen] = useState(optimizedPrompt)
  // The draft as it was when the user last asked for another polish.
  const [sent, setSent] = useState<string>()
  // State is set during rendering, which React allows for a component's own state; updating seen
  // ends the repetition, as the condition is false on the next pass.
  if (seen !== optimizedPrompt) {
    // In this pass seen still holds the previous result, so the test below compares with the old
    // text. With 'Soft rain' seen and 'Soft rain on tin' written, an arriving 'Hail falls' leaves
    // the draft alone. Once that draft has been sent, the next result replaces it.
    setSeen(optimizedPrompt)
    // What another device has had polished must not take the place of what the user writes here.
    if (written === seen || written === sent) setWritten(undefined)
  }
  // A field that the user has emptied stays empty, as only undefined falls back to the stored
  // result.
  const copy = written ?? optimizedPrompt
  const text = copy.trim()
  const credits = cloud ? resolveVideoPromptPolishCredits(text, polishPricing) : undefined
  // A price that isn't known blocks, but a balance that isn't known doesn't: 5 credits against a
  // balance of 4 are refused, against null they are allowed.
  const isAffordable = !cloud || (credits !== undefined && credits <= (balanceCredits ?? Infinity))
  // Typing the stored text back in leaves nothing unsaved. On leaving, the draft is dropped, so
  // the dialog follows the stored result when it opens again.
  const { leave, question } = useUnsavedQuestion(copy !== optimizedPrompt, () => {
    setWritten(undefined)
    onOpenChange(false)
  })
  return (
    <Dialog open={open} onOpenChange={leave}>
      <DialogContent className="w-220 max-w-[calc(100vw-2rem)]">
        <DialogHeader>
          <DialogTitle>{t('canvas.prompt.optimization.reviewTitle')}</DialogTitle>
          <DialogDescription>{t('canvas.prompt.optimization.reviewDescription')}</DialogDescription>
        </DialogHeader>
        <div className="grid grid-cols-2 items-start gap-4">
          <Field label={t('canvas.prompt.optimization.original')}>
            <Textarea readOnly value={originalPrompt} className="h-80 resize-none text-fg-secondary" />
          </Field>
          <Field label={t('canvas.prompt.optimization.polished')}>
            <Textarea
              showCount
              maxLength={VIDEO_PROMPT_MAX_LENGTH}
              value={copy}
              readOnly={polishing}
              className="h-80 resize-none"
              onChange={({ target }) => setWritten(target.value)}
            />
          </Field>
        </div>
        <DialogFooter>
          <Button type="button" variant="ghost" disabled={polishing} onClick={() => actions.onDiscard()}>
            {t('canvas.prompt.optimization.discard')}
          </Button>
          <Button
            type="button"
            variant="secondary"
            loading={polishing}
            disabled={!text || !isAffordable}
            onClick={() => {
              // Keeps the untrimmed text, because it is later compared with written, which is
              // untrimmed too; a trailing space would otherwise keep the new result out.
              setSent(copy)
              actions.onPolishAgain(text)
            }}
          >
            {t('canvas.prompt.optimization.polishAgain')}
            {credits !== undefined && <ButtonCreditCost credits={credits} />}
          </Button>
          <Button type="button" disabled={polishing || !text} onClick={() => actions.onUse(text)}>
            {t('canvas.prompt.optimization.use')}
          </Button>
        </DialogFooter>
        {question}
      </DialogContent>
    </Dialog>
  )
}
