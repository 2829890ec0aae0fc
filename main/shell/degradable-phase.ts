import type { StartupDiagnostics } from './logs'

/** Runs a phase of start-up that the program can do without. */
export async function degradablePhase(log: StartupDiagnostics, phase: string, run: () => Promise<unknown>): Promise<void> {
  try {
    await log.phase(phase, run)
  } catch (error) {
    log.warn('phase-degraded', { phase, reason: error instanceof Error ? error.message : String(error) })
  }
}
