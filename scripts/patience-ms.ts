/** How long a test waits for a state. On a busy machine a few generated clips take minutes, and only a test that fails waits so long. */
export const PATIENCE_MS = 180_000
