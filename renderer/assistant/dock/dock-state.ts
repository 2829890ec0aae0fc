import { createStore, type StoreApi, useStore } from 'zustand'
import { type AssistantSkillSelection, DEFAULT_ASSISTANT_SKILLS } from '#schema/records/assistant-skills'
import { useLastingSelection } from '../../foundation/use-lasting'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { perEditor } from '../../workbench/features/per-editor'
import { DEFAULT_PRODUCTION_DRAFT, type ProductionDraft } from '../budget/production-draft'
import type { RouteChoice } from '../engines/route-choice'
import { type AssistantInputDraft, EMPTY_ASSISTANT_INPUT } from '../inputs/input-draft'
import { keepUnsentMessage, readUnsentMessage } from './unsent-message'

/** All that the user has typed and chosen lives here, so that closing the panel loses nothing. */
export interface AssistantDockState {
  allowed: boolean
  /** Stays true through a passing failure of the access check. */
  visible: boolean
  open: boolean
  expanded: boolean
  /** The canvas goes to the nodes that the assistant works on. */
  following: boolean

  prompt: string
  inputDraft: AssistantInputDraft
  importing: boolean
  importError: string
  /** Only what the user has chosen; the conversation or the defaults decide the rest. */
  route: Partial<RouteChoice>
  skills: AssistantSkillSelection
  production: ProductionDraft
  /** How many drafts were accepted. */
  sentCount: number
}

export type DockStore = StoreApi<AssistantDockState>

function createDock(projectId: string): DockStore {
  const { prompt, mentions } = readUnsentMessage(projectId)
  const dock = createStore<AssistantDockState>(() => ({
    allowed: false,
    visible: false,
    open: false,
    expanded: false,
    following: true,
    prompt,
    inputDraft: { ...EMPTY_ASSISTANT_INPUT, mentions },
    importing: false,
    importError: '',
    route: {},
    skills: DEFAULT_ASSISTANT_SKILLS,
    production: DEFAULT_PRODUCTION_DRAFT,
    sentCount: 0,
  }))
  dock.subscribe(({ prompt, inputDraft: { mentions } }, before) => {
    if (prompt !== before.prompt || mentions !== before.inputDraft.mentions) keepUnsentMessage(projectId, { prompt, mentions })
  })
  return dock
}

const docks = new Map<string, DockStore>()

/** Each project keeps its drafts, also while another is open or its account is signed out. */
export const dockOf = perEditor((editor): DockStore => {
  const projectId = editor.get().project.id
  const dock = docks.get(projectId) ?? createDock(projectId)
  docks.set(projectId, dock)
  return dock
})

export const useDock = (): DockStore => dockOf(useCanvasEditor())

/** Renders again only when what is selected changes, so that a key in the prompt draws no message. */
export function useAssistantDockState<Value>(select: (state: AssistantDockState) => Value): Value {
  return useStore(useDock(), useLastingSelection(select))
}

export const CLOSED = { open: false, expanded: false }

export const PANEL_ID = 'assistant-panel'

/** For the panel and all that it opens: presses there don't pause the follow, and keys, pastes and the wheel aren't the canvas's. */
export const PANEL_MARKS = { 'data-assistant-dock': '', 'data-canvas-nonmodal': 'true' }
