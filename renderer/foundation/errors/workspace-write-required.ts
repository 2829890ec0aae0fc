import { isObject, rawErrorMessage } from './technical-error'

const WRITE_REQUIRED = /(?:^|:\s*)(?:WORKSPACE_WRITE_REQUIRED|\[WORKSPACE_WRITE_REQUIRED\])(?:\s|$)/

/** A write that was refused because the workspace folder can't be written. The folder's own notice tells users about it. */
export function isWorkspaceWriteRequired(error: unknown): boolean {
  return (isObject(error) && error.code === 'WORKSPACE_WRITE_REQUIRED') || WRITE_REQUIRED.test(rawErrorMessage(error))
}
