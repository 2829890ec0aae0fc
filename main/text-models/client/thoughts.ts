/** `<think>…</think>`, `[THINK]…[/THINK]` and their like, before an answer. Some models have such tags around the answer, too. */
const TAGGED = /^([<[])([\w:]+)([>\]]).*?\1\/\2\3(?=.*\{)/su

/**
 * Some models think in the text before they answer, with drafts of the answer, and not every server passes on the tag that opens the
 * thoughts. An answer may speak of such tags, too.
 */
export function withoutThoughts(text: string): string {
  const written = text.trim()
  const answer = written.replace(TAGGED, '')
  if (answer !== written) return withoutThoughts(answer)
  const [first = '', ...others] = written.split('</think>')
  const areThoughts = first.startsWith('<think>') || (others.length > 0 && !isJson(first) && !first.includes('<think>'))
  return areThoughts ? withoutThoughts(others.join('</think>')) : written
}

/** Passes a JSON answer on as it arrives, from its own beginning. */
export function afterThoughts(onText: (piece: string) => void): (piece: string) => void {
  let before = ''
  let hasBegun = false
  return (piece) => {
    if (hasBegun) return onText(piece)
    before += piece
    // Each look reads all the thoughts.
    if (!/[{`]/u.test(piece)) return
    const answer = withoutThoughts(before)
    hasBegun = isJson(answer)
    if (hasBegun) onText(answer)
  }
}

/** By itself or in a fence. */
const isJson = (text: string) => /^[{`]/u.test(text)
