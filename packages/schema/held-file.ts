const MARK = '[WORKSPACE_FILE_HELD]'

/** One line of what the workspace folder's state tells: another program has this file open, and the folder waits for it. */
export function describeHeldFile(path: string): string {
  return `${MARK} ${path}`
}

/** The name of the first that the state tells of. */
export function findHeldFile(message: string): string | undefined {
  const line = message.split('\n').find((candidate) => candidate.startsWith(MARK))
  return line?.split(/[/\\]/).at(-1)
}
