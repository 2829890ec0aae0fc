/*
 * Draws a panel of five steps over a canvas that holds both a sample and a practice node. Progress
 * is derived from the document on each render, so the steps follow changes of the nodes without
 * any state of their own. A click goes back to the owner through the callbacks, with the id of the
 * node to show. The one thing kept here is whether the panel is collapsed.
 */
import { ChevronUp } from 'lucide-react'
import { useState } from 'react'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { Button } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import './starter-project-guide.css'
import { readStarterProgress } from './starter-progress'

export interface StarterProjectGuideProps {
  document: Pick<CanvasDocument, 'windows'>
  /** Shows a node to the user. */
  onFocus: (nodeId: string) => void
  /**
   * Without it the step to the World stays in the list, but its button is disabled.
   */
  onOpenWorld?: (() => void) | undefined
}

/** Leads through the starter project, over its canvas. Draws nothing over any other. */
export function StarterProjectGuide({ document, onFocus, onOpenWorld }: StarterProjectGuideProps) {
  const { t } = useI18n()
  // Must stay above the early return, since hooks have to run in the same order when a canvas
  // gains or loses its starter nodes.
  const [collapsed, setCollapsed] = useState(false)
  const progress = readStarterProgress(document)
  if (!progress) return null

  const { sampleId, practiceId, edited, generated } = progress
  const practise = () => onFocus(practiceId)
  // A step without `act` is disabled, and one without `done` counts as not done. The last two are
  // judged separately: a new video completes the fifth step even if the prompt is still the
  // initial one. Labels serve as keys in the list, so they must differ in every language.
  const steps = [
    { label: t('starter.watch'), hint: t('starter.watchHint'), act: () => onFocus(sampleId) },
    { label: t('starter.world'), hint: t('starter.worldHint'), act: onOpenWorld },
    { label: t('starter.mention'), hint: t('starter.mentionHint'), act: practise },
    { label: t('starter.edit'), hint: t(edited ? 'starter.edited' : 'starter.editHint'), act: practise, done: edited },
    { label: t('starter.generate'), hint: t(generated ? 'starter.generated' : 'starter.generateHint'), act: practise, done: generated },
  ]
  // Stopping pointerdown here keeps a press on the guide from also reaching the handlers of React
  // ancestors, such as a canvas around it. Clicks still bubble.
  return (
    <aside
      data-canvas-cover=""
      aria-label={t('starter.guide')}
      className="starter-guide"
      onPointerDown={(event) => event.stopPropagation()}
    >
      {collapsed ? (
        <Button type="button" variant="outline" size="sm" round aria-expanded={false} onClick={() => setCollapsed(false)}>
          {t('starter.guide')}
          <span className="text-fg-muted">{t('starter.expand')}</span>
        </Button>
      ) : (
        <div className="starter-guide-panel">
          <header className="flex items-center justify-between gap-2">
            <h2 className="text-base font-semibold tracking-title">{t('starter.guide')}</h2>
            <Button
              type="button"
              variant="ghostSecondary"
              size="sm"
              aria-expanded
              iconRight={<ChevronUp size={14} />}
              onClick={() => setCollapsed(true)}
            >
              {t('starter.collapse')}
            </Button>
          </header>
          <p className="text-xs text-fg-secondary">{t('starter.guideDescription')}</p>
          <ol className="my-2 grid gap-0.5">
            {steps.map(({ label, hint, act, done = false }, index) => (
              <li key={label}>
                <button type="button" disabled={!act} data-done={done || undefined} className="starter-guide-step" onClick={() => act?.()}>
                  <span className="starter-guide-number">{String(index + 1).padStart(2, '0')}</span>
                  <span className="min-w-0">
                    <span className="block font-medium">{label}</span>
                    <span className="block text-xs text-fg-muted">{hint}</span>
                  </span>
                </button>
              </li>
            ))}
          </ol>
          <p aria-live="polite" className="text-xs text-fg-secondary">
            {t(generated ? 'starter.next' : 'starter.cost')}
          </p>
        </div>
      )}
    </aside>
  )
}
