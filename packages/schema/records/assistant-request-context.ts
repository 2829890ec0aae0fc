/** How many nodes one request may concern. */
export const ASSISTANT_SELECTION_LIMIT = 32

export interface AssistantSelectionEntry {
  windowId: string
  /** SHA-256 of the node's content text, in hexadecimal. */
  contentHash: string
}

export interface AssistantRequestTarget extends AssistantSelectionEntry {
  nodeType: string
  title: string
  /** What the node shows: its world entity, shot and media, with their revisions at that moment. */
  references: Record<string, string | number>
}

/** What a request to the assistant concerns: the user's canvas selection when it was sent. */
export interface AssistantRequestContext {
  version: 1
  projectId: string
  canvasRevision: number
  /** Milliseconds since the epoch. */
  capturedAt: number
  targets: AssistantRequestTarget[]
}
