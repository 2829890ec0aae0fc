import { Check, Minus, RefreshCw } from 'lucide-react'
import type { GeneratedScriptShot } from '#schema/production/generated-script'
import { shouldPreserveFinalPrompt } from '#schema/prompts/writing/final-prompt'
import { isScriptShotPromptReady } from '#interface-rules/script-state/index'
import { Badge, Spinner } from '../../foundation/controls'
import { useDialogText } from '../use-dialog-text'

export const isPromptOutdated = (shot: GeneratedScriptShot) => !isScriptShotPromptReady(shot) && shouldPreserveFinalPrompt(shot)

export function PromptStatusPill({ shot, composing }: { shot: GeneratedScriptShot; composing: boolean }) {
  const text = useDialogText()
  const state = composing ? 'composing' : isScriptShotPromptReady(shot) ? 'ready' : 'pending'
  const isOutdated = !composing && isPromptOutdated(shot)
  const tone = state === 'ready' ? 'brand' : isOutdated ? 'warn' : 'neutral'
  return (
    <Badge role="status" title={isOutdated ? text('prompts.outdatedReason') : undefined} tone={tone} className="flex-none">
      {composing ? <Spinner size={12} /> : state === 'ready' ? <Check /> : isOutdated ? <RefreshCw /> : <Minus />}
      {text(`promptStatus.${isOutdated ? 'outdated' : state}`)}
    </Badge>
  )
}
