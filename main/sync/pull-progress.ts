export interface PullProgress {
  phase: string
  completed: number
  total: number | null
}
