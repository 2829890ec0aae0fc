/** What the description shows first and last. The state that the next shot has to continue belongs to the last. */
export function resolveVisibleBoundaryFrames(description: string, continuity: string): { openingFrame: string; closingFrame: string } {
  const sentences = description
    .split(/(?<=[。！？!?；;])/u)
    .map((sentence) => sentence.trim())
    .filter(Boolean)
  const last = sentences.at(-1) ?? description
  return {
    openingFrame: sentences[0] ?? description,
    closingFrame: continuity ? `${last.replace(/[。.!?]+$/u, '')}；连续性：${continuity}` : last,
  }
}
