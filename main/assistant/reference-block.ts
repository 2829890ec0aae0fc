/** Data inside a prompt. It is plain JSON, but nothing in it can hold the closing marker and go on as if the user spoke. */
export function referenceBlock(marker: string, data: unknown): string {
  const json = JSON.stringify(data).replaceAll('</', '<\\/')
  // Pasted texts hold line ends that JSON leaves as they are, and the block is found again by its one line.
  return `<${marker}>\n${json.replaceAll('\u2028', '\\u2028').replaceAll('\u2029', '\\u2029')}\n</${marker}>`
}
