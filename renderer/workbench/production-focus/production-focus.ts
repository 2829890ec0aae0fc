import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { indexWindows } from '#schema/canvas/canvas-index'
import { isEqual } from '#schema/is-equal'
import { type CanvasProductionScope, resolveProductionScope } from '#interface-rules/canvas/production-scope'
import { getSelectedWindowIds } from '../editor/editor-selectors'
import { createFeatureState } from '../features/feature-state'
import { perEditor } from '../features/per-editor'
import { createSlot } from '../features/slot'

/** Long enough that a pointer on its way across a script dims nothing. */
export const PRODUCTION_SCOPE_HOVER_OPEN_DELAY_MS = 450
const PRODUCTION_SCOPE_HOVER_CLOSE_DELAY_MS = 160

/** The node whose production is lit, and what holds it. */
export interface ProductionFocus {
  windowId: string
  heldBy: 'hover' | 'click' | 'immersion' | 'assistant'
}

export type LitScope = Pick<CanvasProductionScope, 'windowIds' | 'groupIds'>

export const productionFocus = createFeatureState<ProductionFocus | null>(null)
/** Everything outside it steps back. */
export const litScope = createFeatureState<LitScope | undefined>(undefined)

/** Switches off the assistant's following when the user takes over. */
export const pauseAssistantFollowSlot = createSlot<() => void>()

export const productionFocusActions = perEditor((editor) => {
  let hoverTimer: ReturnType<typeof setTimeout> | undefined
  const heldBy = () => productionFocus.get(editor)?.heldBy
  const isHeld = () => heldBy() !== undefined && heldBy() !== 'hover'
  const pauseAssistant = () => pauseAssistantFollowSlot.of(editor)?.()

  function show(focus: ProductionFocus | null) {
    const scope = focus ? resolveLitScope(editor.documentRef.current, focus, getSelectedWindowIds(editor.get())) : undefined
    productionFocus.set(editor, scope ? focus : null)
    litScope.set(editor, scope)
  }

  function focusOn(focus: ProductionFocus | null) {
    clearTimeout(hoverTimer)
    show(focus)
  }

  function exitProductionImmersion() {
    pauseAssistant()
    focusOn(null)
  }

  function handleKey({ key, target }: KeyboardEvent) {
    // Whoever closes the assistant's panel wants to see its work.
    if (target instanceof Element && target.closest('[data-assistant-dock][role=dialog]')) return
    if (key === 'Escape' && heldBy()) exitProductionImmersion()
  }

  function handlePress({ target }: PointerEvent) {
    if (!(target instanceof Element) || target.closest('[data-assistant-dock]')) return
    pauseAssistant()
    const focus = productionFocus.get(editor)
    if (focus?.heldBy !== 'click' || target.closest('[data-canvas-node-panel]')) return
    if (target.closest<HTMLElement>('[data-canvas-window]')?.dataset.nodeId !== focus.windowId) focusOn(null)
  }

  return {
    exitProductionImmersion,
    handleProductionHoverChange(this: void, windowId: string, isHovered: boolean) {
      if (isHeld()) return
      clearTimeout(hoverTimer)
      hoverTimer = isHovered
        ? setTimeout(() => show({ windowId, heldBy: 'hover' }), PRODUCTION_SCOPE_HOVER_OPEN_DELAY_MS)
        : setTimeout(() => show(null), PRODUCTION_SCOPE_HOVER_CLOSE_DELAY_MS)
    },
    holdProductionHover(windowId: string) {
      if (!isHeld()) focusOn({ windowId, heldBy: 'hover' })
    },
    selectWindowWithProductionScope(this: void, windowId: string) {
      editor.selectWindow(windowId)
      if (heldBy() !== 'immersion') focusOn({ windowId, heldBy: 'click' })
    },
    enterProductionImmersion(windowId: string) {
      editor.changeProjectView('canvas')
      pauseAssistant()
      focusOn({ windowId, heldBy: 'immersion' })
    },
    /** Goes to the node that the assistant works on, or lets go of it. The user's choice of view stays stored. */
    followAssistant(this: void, windowId: string | null) {
      if (windowId === null) {
        if (heldBy() === 'assistant') focusOn(null)
        return
      }
      focusOn({ windowId, heldBy: 'assistant' })
      editor.set({ projectView: 'canvas' })
      editor.focusWindow(windowId)
    },

    /** Keeps the focus in step with the document, the view and the user's presses, and answers how to stop. */
    follow(): () => void {
      const unsubscribe = editor.store.subscribe((state, before) => {
        const { document, projectView, selectedWindowId } = state
        const focus = productionFocus.get(editor)
        const hasOtherSelection = focus?.heldBy === 'hover' && !isEqual(getSelectedWindowIds(state), getSelectedWindowIds(before))
        const hasMovedOn = selectedWindowId !== before.selectedWindowId && !!selectedWindowId
        if (projectView === 'folder' && before.projectView !== 'folder') exitProductionImmersion()
        // A node that has just been pasted, dropped or added can be seen.
        else if (focus?.heldBy === 'click' && hasMovedOn && !litScope.get(editor)?.windowIds.has(selectedWindowId)) focusOn(null)
        else if (focus && (hasOtherSelection || hasOtherContent(document, before.document))) show(focus)
      })
      const listening = new AbortController()
      window.addEventListener('keydown', handleKey, { capture: true, signal: listening.signal })
      window.addEventListener('pointerdown', handlePress, { capture: true, signal: listening.signal })
      return () => {
        unsubscribe()
        listening.abort()
        clearTimeout(hoverTimer)
      }
    },
  }
})

/** Only scripts lead a production, but the assistant's node is lit whatever it is. */
function resolveLitScope(
  document: CanvasDocument,
  { windowId, heldBy }: ProductionFocus,
  selectedIds: readonly string[],
): LitScope | undefined {
  const production = resolveProductionScope(document, windowId)
  // A pointer that only rests somewhere takes nothing away from the node that is being worked on.
  if (production && heldBy === 'hover') return withNodes(production, document, selectedIds)
  if (production || heldBy !== 'assistant' || !indexWindows(document.windows).has(windowId)) return production
  return withNodes({ windowIds: new Set(), groupIds: new Set() }, document, [windowId])
}

function withNodes({ windowIds, groupIds }: LitScope, { groups }: CanvasDocument, nodeIds: readonly string[]): LitScope {
  const around = groups.filter((group) => group.windowIds.some((id) => nodeIds.includes(id))).map(({ id }) => id)
  return { windowIds: new Set([...windowIds, ...nodeIds]), groupIds: new Set([...groupIds, ...around]) }
}

const hasOtherContent = (document: CanvasDocument, before: CanvasDocument) =>
  document.windows !== before.windows || document.connections !== before.connections || document.groups !== before.groups
