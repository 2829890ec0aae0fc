export interface ReleaseFeed {
  version: string
  files: { url: string; sha512: string; size: number }[]
}

/** Reads what matters of the feed, a flat YAML file except for its list of files. */
export function parseReleaseFeed(text: string): ReleaseFeed {
  const lines = text.replaceAll('\r', '')
  const list = /^files:\n((?:[ -].*\n?)*)/m.exec(lines)?.[1] ?? ''
  const files = list.split(/^ *- +/m).slice(1)
  return {
    version: readField(lines, 'version'),
    files: files.map((indented) => {
      const file = indented.replace(/^ +/gm, '')
      return { url: readField(file, 'url'), sha512: readField(file, 'sha512'), size: Number(readField(file, 'size')) }
    }),
  }
}

function readField(lines: string, name: string): string {
  // A long value may stand on the line below.
  const value = new RegExp(`^${name}: *(?:[>|]-?\\s+)?(.*)$`, 'm').exec(lines)?.[1]?.trim() ?? ''
  return /^(["'])(.*)\1$/.exec(value)?.[2] ?? value
}
