import type { LocalWorkspaceState } from '#bridge/local-store/workspace-folder'
import { findHeldFile } from '#schema/held-file'
import { findRefusedWorkbook } from '#schema/scripts/spreadsheets/refused-workbook'
import { localizeSpreadsheetProblem, readTechnicalErrorMessage } from '../../foundation/errors'
import type { Translate } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import type { MessageKey } from '../../foundation/texts/messages'
import type { workspaceFolderTexts } from './workspace-folder-texts'

/** Codes without an entry say no more than the caller's own text. */
const TEXT_BY_CODE: Readonly<Record<string, keyof typeof workspaceFolderTexts.errors>> = {
  WORKSPACE_ACCOUNT_CHANGED: 'accountChanged',
  WORKSPACE_BACKUP_INTEGRITY_FAILED: 'backupFailed',
  WORKSPACE_DATABASE_BACKUP_FAILED: 'backupFailed',
  WORKSPACE_RESOURCE_BUSY: 'busy',
  WORKSPACE_CONTENT_CHANGED: 'contentChanged',
  WORKSPACE_DATABASE_DAMAGED: 'damaged',
  WORKSPACE_LEGACY_MEDIA_INCOMPLETE: 'mediaIncomplete',
  WORKSPACE_DIALOG_PROGRAM_MISSING: 'noDialogProgram',
  WORKSPACE_RELOCATION_FOREIGN_CONTENT: 'foreignContent',
  WORKSPACE_RELOCATION_TARGET_NOT_EMPTY: 'notEmpty',
  WORKSPACE_RELOCATION_UNSAFE_PATH: 'notAllowed',
  WORKSPACE_FOLDER_NOT_ALLOWED: 'notAllowed',
  WORKSPACE_PERMISSION_DENIED: 'permission',
  WORKSPACE_READ_ONLY: 'readOnly',
  WORKSPACE_RECOVERY_INTERRUPTED: 'recoveryIncomplete',
  WORKSPACE_RECOVERY_RECORD_INVALID: 'recoveryIncomplete',
  WORKSPACE_ROLLBACK_FAILED: 'recoveryIncomplete',
  WORKSPACE_STORAGE_IO_FAILED: 'storage',
  WORKSPACE_STORAGE_FULL: 'storageFull',
  WORKSPACE_FOLDER_UNAVAILABLE: 'unavailable',
}

export interface FolderObstacle {
  /** The same for as long as it is the same obstacle. */
  id: string
  text: string
}

/** What keeps the folder and the studio from following each other until the user does something about it. */
export function describeFolderObstacle({ message, rootPath }: LocalWorkspaceState, t: Translate): FolderObstacle | undefined {
  const id = message ? findObstacle(message) : undefined
  if (id) return { id, text: interpolateMessage(t(`projects.workspaceFolder.${id}`), { folder: rootPath ?? '' }) }
  const held = message ? findHeldFile(message) : undefined
  if (held) return { id: held, text: interpolateMessage(t('projects.workspaceFolder.fileHeld'), { file: held }) }
  const workbook = message ? findRefusedWorkbook(message) : undefined
  if (!workbook) return undefined
  const { fileName: file, problem } = workbook
  const reason = localizeSpreadsheetProblem(problem, t)
  return { id: JSON.stringify(workbook), text: interpolateMessage(t('projects.workspaceFolder.workbookRefused'), { file, reason }) }
}

function findObstacle(message: string): 'dataFull' | 'folderFull' | 'folderReadOnly' | 'folderCopied' | undefined {
  // The database's own words. The folder may well have room.
  if (message.includes('database or disk is full')) return 'dataFull'
  if (message.includes('WORKSPACE_STORAGE_FULL')) return 'folderFull'
  if (/WORKSPACE_(READ_ONLY|PERMISSION_DENIED)/.test(message)) return 'folderReadOnly'
  return message.includes('Duplicate Workspace entity identity') ? 'folderCopied' : undefined
}

/** What users read about a failure of the workspace folder, or about the message that its state has kept of one. */
export function localWorkspaceErrorMessage(failure: unknown, t: Translate, fallbackKey: MessageKey): string {
  const code = /\bWORKSPACE_[A-Z_]+/.exec(readTechnicalErrorMessage(failure))?.[0]
  const name = code && Object.hasOwn(TEXT_BY_CODE, code) ? TEXT_BY_CODE[code] : undefined
  return t(name ? `projects.workspaceFolder.errors.${name}` : fallbackKey)
}
