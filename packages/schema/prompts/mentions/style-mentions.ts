import { isStyleMentionOption } from './asset-mentions'

interface Mention {
  id: string
  label: string
  kind?: string | undefined
  source?: string | undefined
}

const keyOf = (label: string) => label.trim().toLocaleLowerCase()

/** The text without its style mentions, but for the one to keep. A name that a style shares with something else stays. */
export function stripStyleMentionText(text: string, references: readonly Mention[] | undefined = [], keepId?: string): string {
  const isDropped = new Map<string, boolean>()
  for (const reference of references) {
    const key = keyOf(reference.label)
    if (key !== '') isDropped.set(key, (isDropped.get(key) ?? true) && isStyleMentionOption(reference) && reference.id !== keepId)
  }
  if (isDropped.size === 0) return text
  const labels = [...isDropped.keys()]
    .sort((left, right) => right.length - left.length)
    .map((label) => label.replace(/[$()*+.?[\\\]^{|}]/g, '\\$&'))
  const mention = new RegExp(`[@＠](${labels.join('|')})(?![\\p{L}\\p{M}\\p{N}_])`, 'giu')
  return text.replace(/[^\r\n]+/g, (line) => {
    const stripped = line.replace(mention, (match, label: string) => (isDropped.get(keyOf(label)) ? '' : match))
    return stripped === line ? line : stripped.replace(/[ \t]{2,}/g, ' ').trim()
  })
}
