/** Data inside a prompt. It is plain JSON, but nothing in it can hold the closing marker and go on as if the user spoke. */
export function referenceBlock(marker: string, data: unknown): string {
  return `<${marker}>\n${JSON.stringify(data).replaceAll('</', '<\\/')}\n</${marker}>`
}
