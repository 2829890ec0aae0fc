import { failureMessage } from '#schema/generation/technical-message'
import type { StartupDiagnostics } from './logs'

/** Runs a phase of start-up that the program can do without. */
export async function degradablePhase(log: StartupDiagnostics, phase: string, run: () => Promise<unknown>): Promise<void> {
  try {
    await log.phase(phase, run)
  } catch (error) {
    log.warn('phase-degraded', { phase, reason: failureMessage(error) })
  }
}
