import { readTechnicalErrorMessage } from '../foundation/errors'

/** Whether a request failed because this build of the program lacks the service that would answer it. */
export function isMissingService(error: unknown): boolean {
  return readTechnicalErrorMessage(error).startsWith('No handler registered for ')
}
