import { isRecord, toList } from '#schema/record-reading'

export type FolderOperation = 'select' | 'scan' | 'recover'

interface ErrorEvidence {
  codes: Set<string>
  names: Set<string>
  messages: string[]
  stacks: string[]
}

/** The first that fits counts. */
const RULES: readonly { result: string; code?: RegExp; message?: RegExp }[] = [
  { result: 'WORKSPACE_ROLLBACK_FAILED', message: /Workspace recovery failed; recovery records were retained/i },
  { result: 'WORKSPACE_LEGACY_MEDIA_INCOMPLETE', code: /^WORKSPACE_LEGACY_MEDIA_INCOMPLETE$/ },
  {
    result: 'WORKSPACE_STORAGE_FULL',
    code: /^(SQLITE_FULL|ENOSPC|EDQUOT)$/,
    message: /database or disk is full|disk quota exceeded|no space left on device/i,
  },
  {
    result: 'WORKSPACE_READ_ONLY',
    code: /^(EROFS$|SQLITE_READONLY)/,
    message: /read-only file system|attempt to write a readonly database/i,
  },
  {
    result: 'WORKSPACE_PERMISSION_DENIED',
    code: /^(EACCES|EPERM|SQLITE_PERM|SQLITE_AUTH)$/,
    message: /permission denied|operation not permitted|access denied/i,
  },
  { result: 'WORKSPACE_ACCOUNT_CHANGED', message: /active account changed|account changed while choosing/i },
  {
    result: 'WORKSPACE_CONTENT_CHANGED',
    message:
      /Workspace (conflict changed|changed before)|keeps changing|changed during|(source( child| directory)?|destination contents) changed/i,
  },
  { result: 'WORKSPACE_BACKUP_INTEGRITY_FAILED', message: /(SHA-256|integrity) verification|media copy failed/i },
  {
    result: 'WORKSPACE_RECOVERY_RECORD_INVALID',
    message: /Invalid recovery record|Recovery record ownership is invalid|recovery metadata is incomplete/i,
  },
  {
    result: 'WORKSPACE_DATABASE_DAMAGED',
    code: /^SQLITE_(CORRUPT|NOTADB)$/,
    message: /database disk image is malformed|file is not a database/i,
  },
  {
    result: 'WORKSPACE_FOLDER_NOT_ALLOWED',
    message:
      /(filesystem root|data directories) cannot be used|must be absolute|must point to a folder|cannot be used as a Workspace|unsafe relative path|escaped its scope|symlink|symbolic link/i,
  },
  {
    result: 'WORKSPACE_RESOURCE_BUSY',
    code: /^(EBUSY|ETXTBSY|SQLITE_BUSY|SQLITE_LOCKED)$/,
    message: /database is locked|resource busy|file is being used/i,
  },
  {
    result: 'WORKSPACE_FOLDER_UNAVAILABLE',
    code: /^(ENOENT|ENOTDIR|ENODEV|ESTALE)$/,
    message: /(Workspace directory|Workspace path|folder).*(missing|not found|unavailable)/i,
  },
  {
    result: 'WORKSPACE_STORAGE_IO_FAILED',
    code: /^(EIO$|SQLITE_CANTOPEN$|SQLITE_IOERR)/,
    message: /disk I\/O error|input\/output error|unable to open database file/i,
  },
  { result: 'WORKSPACE_DIALOG_PROGRAM_MISSING', code: /^NO-DIALOG-PROGRAM$/ },
]

const FALLBACKS = { select: 'WORKSPACE_FOLDER_SELECTION_FAILED', scan: 'WORKSPACE_SCAN_FAILED', recover: 'WORKSPACE_RECOVERY_FAILED' }

/** The one code by which the interface chooses its words. A failure that is nothing but a code keeps it. */
export function classifyLocalWorkspaceError(error: unknown, operation: FolderOperation): string {
  const { codes, names, messages, stacks } = collectErrorEvidence(error)
  const text = messages.join('\n')
  if (/^WORKSPACE_[A-Z_]+$/.test(text)) return text
  const rule = RULES.find(({ code, message }) => message?.test(text) || [...codes].some((found) => code?.test(found)))
  if (rule) return rule.result
  const isOfDatabase = [...names].some((name) => /SqliteError/i.test(name)) || /methods[\\/]backup\.js/.test(stacks.join('\n'))
  return operation === 'recover' && isOfDatabase ? 'WORKSPACE_DATABASE_BACKUP_FAILED' : FALLBACKS[operation]
}

function collectErrorEvidence(error: unknown): ErrorEvidence {
  const evidence: ErrorEvidence = { codes: new Set(), names: new Set(), messages: [], stacks: [] }
  // A set visits what is added to it meanwhile, and each cause of a loop once.
  const failures = new Set([error])
  for (const failure of failures) {
    if (typeof failure === 'string') evidence.messages.push(failure)
    if (!isRecord(failure)) continue
    for (const code of [failure.code, failure.errno, failure.sqliteCode]) {
      if (typeof code === 'string') evidence.codes.add(code.trim().toUpperCase())
    }
    if (typeof failure.name === 'string') evidence.names.add(failure.name)
    if (typeof failure.message === 'string') evidence.messages.push(failure.message)
    if (typeof failure.stack === 'string') evidence.stacks.push(failure.stack)
    for (const inner of [failure.cause, ...toList(failure.errors)]) failures.add(inner)
  }
  return evidence
}
