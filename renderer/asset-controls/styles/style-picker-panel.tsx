import { Plus } from 'lucide-react'
import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useState } from 'react'
import { isEqual } from '#schema/is-equal'
import { Button } from '../../foundation/controls'
import { ExpandableBottomPanel } from '../../foundation/overlays/expandable-bottom-panel'
import { useI18n } from '../../foundation/texts/i18n'
import { ControlTooltip } from '../../generation-controls'
import { EmptyStyleResults } from './empty-style-results'
import { type PickerPlacement, resolveCompactPickerPlacement } from './picker-placement'
import { inheritWorldStyleValue, listStyleOptions, noPresetStyleValue, type StyleOption } from './style-choice'
import { VisualStyleCard } from './visual-style-card'
import { type StyleLibraryView, WorldStyleLibraryNavigation } from './world-style-library-navigation'

type ElementRef = RefObject<HTMLElement | null>

interface StylePickerPanelProps {
  options: readonly StyleOption[]
  /** Of the chosen style. */
  value: string
  label: string
  disabled: boolean
  wheelSurfaceId: string | undefined
  triggerRef: ElementRef
  contentRef: ElementRef
  hint: string | undefined
  onCreateCustomStyle: (() => void) | undefined
  onValueChange: (value: string) => void
  onClose: () => void
}

const SUMMARIES = new Map<string, 'inheritedSummary' | 'noPresetHint'>([
  [inheritWorldStyleValue, 'inheritedSummary'],
  [noPresetStyleValue, 'noPresetHint'],
])

/** Mounted only while it is open, so that it always begins small, on the world's styles and without a search. */
export function StylePickerPanel({ options, value, label, disabled, triggerRef, contentRef, onClose, ...props }: StylePickerPanelProps) {
  const { t } = useI18n()
  const [expanded, setExpanded] = useState(false)
  const [view, setView] = useState<StyleLibraryView>('mine')
  const [query, setQuery] = useState('')
  const place = usePlaceAbove(triggerRef, !expanded)
  const isPlaced = place !== undefined
  useEffect(() => contentRef.current?.focus({ preventScroll: true }), [contentRef, isPlaced])

  function close() {
    onClose()
    triggerRef.current?.focus({ preventScroll: true })
  }

  useWindowCapture('keydown', (event) => {
    if (event.key !== 'Escape' || event.isComposing) return
    event.preventDefault()
    event.stopPropagation()
    if (expanded) setExpanded(false)
    else close()
  })
  useWindowCapture('pointerdown', ({ target }) => {
    const isInside = target instanceof Node && [contentRef, triggerRef].some(({ current }) => current?.contains(target))
    if (!expanded && !isInside) onClose()
  })

  if (!place) return null
  const listed = listStyleOptions(options, view, query, value)
  const title = `${t('canvas.prompt.style.dialogTitle')} · ${label}`
  const empty = view === 'mine' && query.trim() === '' ? 'emptyMyStyles' : 'noResults'
  const createHint = props.onCreateCustomStyle ? 'worlds.styles.createCustom' : 'canvas.prompt.style.createCustomRequiresWorld'
  const create = (
    <ControlTooltip content={t(disabled ? 'canvas.prompt.disabled.generating' : createHint)} className="flex-none">
      <Button
        type="button"
        variant="secondary"
        disabled={disabled || !props.onCreateCustomStyle}
        iconLeft={<Plus />}
        onClick={() => {
          close()
          props.onCreateCustomStyle?.()
        }}
      >
        {t('worlds.styles.createCustom')}
      </Button>
    </ControlTooltip>
  )
  return (
    <ExpandableBottomPanel
      ref={contentRef}
      role="dialog"
      tabIndex={-1}
      aria-label={title}
      data-infinite-canvas-wheel-surface={props.wheelSurfaceId}
      collapsedLeft={place.left}
      collapsedTop={place.top}
      collapsedWidth={place.width}
      collapsedHeight={place.height}
      expanded={expanded}
      onExpandedChange={setExpanded}
      expandLabel={t('canvas.prompt.style.expand')}
      collapseLabel={t('canvas.prompt.style.collapse')}
      elevatedWhenCollapsed
      portalContainer={place.container}
      className="gap-3"
      // Delete and the arrows would otherwise act on the node that the picker belongs to.
      onKeyDown={(event) => event.key !== 'Tab' && event.stopPropagation()}
      firstRow={
        <>
          <h2 className="truncate text-base font-semibold">{title}</h2>
          <p className="text-xs text-fg-muted">{t(`canvas.prompt.style.${SUMMARIES.get(value) ?? 'nodeOverrideSummary'}`)}</p>
        </>
      }
    >
      <WorldStyleLibraryNavigation view={view} query={query} actions={create} onViewChange={setView} onQueryChange={setQuery} />
      {listed.length > 0 ? (
        <div key={view} className="style-grid">
          {listed.map((option) => (
            <VisualStyleCard
              key={option.value}
              title={option.label}
              description={option.description}
              imageUrl={option.previewUrl}
              current={option.value === value}
              currentLabel={t('worlds.styles.currentUsing')}
              disabled={disabled}
              onClick={() => {
                props.onValueChange(option.value)
                close()
              }}
            />
          ))}
        </div>
      ) : (
        <EmptyStyleResults reason={empty} />
      )}
      {props.hint && <p className="text-2xs text-fg-muted">{props.hint}</p>}
    </ExpandableBottomPanel>
  )
}

/** The trigger moves with the canvas, which tells nobody. Inside a drawer the panel stays part of it, so that it doesn't close. */
function usePlaceAbove(triggerRef: ElementRef, isFollowing: boolean) {
  const [place, setPlace] = useState<PickerPlacement & { container: HTMLElement }>()
  useLayoutEffect(() => {
    const trigger = triggerRef.current
    if (!trigger || !isFollowing) return
    const container = trigger.closest<HTMLElement>('[data-slot="drawer-content"]') ?? document.body
    let last: PickerPlacement | undefined
    let frame = 0
    const follow = () => {
      const next = resolveCompactPickerPlacement(trigger.getBoundingClientRect(), innerWidth, innerHeight)
      if (!isEqual(next, last)) setPlace({ ...next, container })
      last = next
      frame = requestAnimationFrame(follow)
    }
    follow()
    return () => cancelAnimationFrame(frame)
  }, [triggerRef, isFollowing])
  return place
}

/** Before the document, where dialogs and drawers listen. */
function useWindowCapture<Type extends keyof WindowEventMap>(type: Type, listener: (event: WindowEventMap[Type]) => void) {
  const hear = useEffectEvent(listener)
  useEffect(() => {
    const listening = new AbortController()
    window.addEventListener(type, (event) => hear(event), { capture: true, signal: listening.signal })
    return () => listening.abort()
  }, [type])
}
