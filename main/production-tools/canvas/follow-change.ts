/**
 * For what comes after a change was stored. A canvas that can't be read or written then is no failure of the tool: its agent would
 * make the same change again.
 */
export function followChange<Result>(follow: () => Result): Result | undefined {
  try {
    return follow()
  } catch (error) {
    console.warn('[MCP] A canvas could not follow a change.', error)
    return undefined
  }
}
