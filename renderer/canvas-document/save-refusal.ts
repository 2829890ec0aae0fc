import { isWorkspaceWriteRequired, readTechnicalErrorMessage } from '../foundation/errors'

const PROJECT_GONE = /^Project \S+ was not found\.$/

/** The project was deleted, or belongs to an account that isn't signed in. */
export function isProjectGone(error: unknown): boolean {
  return PROJECT_GONE.test(readTechnicalErrorMessage(error))
}

/** Whether a save failed for a reason that only the user can change, so that trying again by itself is of no use. */
export function isSaveRefused(error: unknown): boolean {
  return isWorkspaceWriteRequired(error) || isProjectGone(error)
}
