export { listWholeNodes } from './canvas/canvas-projection'
export { giveSeenNodes } from './canvas/seen-nodes'
export { listShotsToUndo } from './canvas/undo-shots'
export { findClip, listShotClips } from './canvas/video-target'
export { evidencePage, type EvidencePage, evidenceUri } from './evidence-page'
export { summarizeTask, waitForTasks } from './generation/awaited-tasks'
export { describeFilm } from './film-state'
export { createGenerationQueue } from './generation/interrupted-runs'
export type { McpGenerationTaskManager } from './generation/task-manager'
export type { ProductionServices } from './production-services'
export { shortenRepeats } from './listed-schemas'
export { nodeContentHash, readProjectContext } from './project-context'
export { findTakenDestination } from './taken-destination'

/** The tools, their schemas and the protocol's library are loaded with the first agent, not at every start of the studio. */
export const loadToolServer = () => import('./create-mcp-server')
