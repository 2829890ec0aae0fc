/**
 * Gives timestamps as UTC ISO text, whose alphabetical order puts records latest first.
 */
export function now(): string {
  return new Date().toISOString()
}

export function latestFirst(left: { updatedAt: string }, right: { updatedAt: string }): number {
  return right.updatedAt.localeCompare(left.updatedAt)
}
