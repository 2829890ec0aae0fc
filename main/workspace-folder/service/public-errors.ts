/*
 * Reduces whatever was thrown to one `WORKSPACE_` code. The error and its nested causes are first
 * flattened into codes, names, messages and stacks, which are then searched for a code of our own
 * and after that for a known foreign failure. Classification falls back to a code for the
 * operation, while the description adds a code only if one was found.
 */
import { failureMessage } from '#schema/generation/technical-message'
import { isRecord, toList } from '#schema/record-reading'

export type FolderOperation = 'select' | 'scan' | 'recover'

interface ErrorEvidence {
  codes: Set<string>
  names: Set<string>
  messages: string[]
  stacks: string[]
}

/** For what the system, the database and the drive say. The first that fits counts. Our own failures name their codes themselves. */
const FOREIGN_FAILURES: readonly { result: string; code?: RegExp; message?: RegExp }[] = [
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
  {
    result: 'WORKSPACE_DATABASE_DAMAGED',
    code: /^SQLITE_(CORRUPT|NOTADB)$/,
    message: /database disk image is malformed|file is not a database/i,
  },
  {
    result: 'WORKSPACE_RESOURCE_BUSY',
    code: /^(EBUSY|ETXTBSY|SQLITE_BUSY|SQLITE_LOCKED)$/,
    message: /database is locked|resource busy|file is being used/i,
  },
  { result: 'WORKSPACE_FOLDER_UNAVAILABLE', code: /^(ENOENT|ENOTDIR|ENODEV|ESTALE)$/ },
  {
    result: 'WORKSPACE_STORAGE_IO_FAILED',
    code: /^(EIO$|SQLITE_CANTOPEN$|SQLITE_IOERR)/,
    message: /disk I\/O error|input\/output error|unable to open database file/i,
  },
  { result: 'WORKSPACE_DIALOG_PROGRAM_MISSING', code: /^NO-DIALOG-PROGRAM$/ },
]

const FALLBACKS = { select: 'WORKSPACE_FOLDER_SELECTION_FAILED', scan: 'WORKSPACE_SCAN_FAILED', recover: 'WORKSPACE_RECOVERY_FAILED' }

/** The one code by which the interface chooses its words. */
export function classifyLocalWorkspaceError(error: unknown, operation: FolderOperation): string {
  const evidence = collectErrorEvidence(error)
  const code = findCode(evidence)
  if (code) return code
  const { names, stacks } = evidence
  // The stack is consulted too, since a failed backup may throw an error whose name says nothing
  // of the database. This matters only for `recover`.
  const isOfDatabase = [...names].some((name) => /SqliteError/i.test(name)) || /methods[\\/]backup\.js/.test(stacks.join('\n'))
  return operation === 'recover' && isOfDatabase ? 'WORKSPACE_DATABASE_BACKUP_FAILED' : FALLBACKS[operation]
}

/** The text that the folder's state keeps of a failure, with the code in it. */
export function describeFailure(error: unknown): string {
  const message = failureMessage(error)
  const code = findCode(collectErrorEvidence(error))
  // The message "database is locked" becomes "[WORKSPACE_RESOURCE_BUSY] database is locked". A
  // message that already contains its code stays as it is.
  return code && !message.includes(code) ? `[${code}] ${message}` : message
}

function findCode({ codes, messages }: ErrorEvidence): string | undefined {
  // The optional bracket lets text written by `describeFailure` be recognized again:
  // "[WORKSPACE_READ_ONLY] ..." yields `WORKSPACE_READ_ONLY`. Codes are searched before messages,
  // and a code in the middle of a message is ignored.
  const own = [...codes, ...messages].flatMap((text) => /^\[?(WORKSPACE_[A-Z_]+)\b/.exec(text)?.[1] ?? [])
  const text = messages.join('\n')
  // Table order decides when several entries fit: a code of `EACCES` with the message "disk quota
  // exceeded" gives `WORKSPACE_STORAGE_FULL`, because that entry comes first.
  const foreign = () => FOREIGN_FAILURES.find(({ code, message }) => message?.test(text) || [...codes].some((found) => code?.test(found)))
  return own[0] ?? foreign()?.result
}

function collectErrorEvidence(error: unknown): ErrorEvidence {
  const evidence: ErrorEvidence = { codes: new Set(), names: new Set(), messages: [], stacks: [] }
  // A set visits what is added to it meanwhile, and each cause of a loop once.
  const failures = new Set([error])
  for (const failure of failures) {
    if (typeof failure === 'string') evidence.messages.push(failure)
    if (!isRecord(failure)) continue
    // Node's numeric `errno` is passed over, as only strings are kept. Upper case is needed
    // because the patterns for codes are case-sensitive.
    for (const code of [failure.workspaceCode, failure.code, failure.errno, failure.sqliteCode]) {
      if (typeof code === 'string') evidence.codes.add(code.trim().toUpperCase())
    }
    if (typeof failure.name === 'string') evidence.names.add(failure.name)
    if (typeof failure.message === 'string') evidence.messages.push(failure.message)
    if (typeof failure.stack === 'string') evidence.stacks.push(failure.stack)
    // Inner failures go to the end of the set, so the evidence of an outer error precedes that of
    // its causes and its own code wins.
    for (const inner of [failure.cause, ...toList(failure.errors)]) failures.add(inner)
  }
  return evidence
}
