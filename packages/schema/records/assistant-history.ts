export interface AssistantHistoryItem {
  id: string
  title: string
  engine: string
  /** Milliseconds since the epoch. */
  updatedAt: number
}

export interface AssistantHistoryPage {
  items: AssistantHistoryItem[]
  /** Where the next page starts; absent on the last one. */
  nextOffset?: number
}
