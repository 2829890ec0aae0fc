import type { JsonRecord } from '#schema/record-reading'
import { CanvasHistoryManager } from './canvas-history-manager'

export interface ProjectHistorySession {
  /** The document that the history belongs to; a project whose document was replaced starts with a new history. */
  documentId: string | undefined
  manager: CanvasHistoryManager
  /** The states of replaced work to which its steps lead back already. */
  recordedStates: Set<string>
  /** The canvas as it was stored until something else took its place as a whole. That is a step once the project is opened. */
  replaced?: { document: JsonRecord; by: 'package' }
}

const MAX_PROJECTS = 12

/** From the least to the most recently opened. */
const sessions = new Map<string, ProjectHistorySession>()

/** The undo history of a project, which outlives its editor while the program runs. */
export function getProjectHistorySession(projectId: string): ProjectHistorySession {
  const session = sessions.get(projectId) ?? { documentId: undefined, manager: new CanvasHistoryManager(), recordedStates: new Set() }
  sessions.delete(projectId)
  sessions.set(projectId, session)
  const [oldest] = sessions.keys()
  if (sessions.size > MAX_PROJECTS && oldest !== undefined) sessions.delete(oldest)
  return session
}
