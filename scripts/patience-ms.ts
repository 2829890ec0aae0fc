/** How long a test waits for a state. A machine that is busy with the other tests takes long, and only a test that fails waits so long. */
export const PATIENCE_MS = 60_000
