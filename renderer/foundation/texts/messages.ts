import { isText, type Text, type TextTree } from './text-tree'

/** Declared by whoever installs the texts, so that the foundation knows their keys and none of their screens. */
export interface InstalledTexts {}

export type MessageKey = InstalledTexts['key']

let families: readonly TextTree[] = []
const found = new Map<string, Text>()

export function installTexts(installed: readonly TextTree[]) {
  families = installed
}

/** The text at a dotted key; undefined when there is none, also for a key that names a group of texts. */
export function findText(key: string): Text | undefined {
  const known = found.get(key)
  if (known) return known
  const path = key.split('.')
  for (const family of families) {
    const text = textAt(family, path)
    if (text) {
      found.set(key, text)
      return text
    }
  }
  return undefined
}

export const listTexts = (): [MessageKey, Text][] => families.flatMap((family) => textsOf(family, ''))

function textAt(tree: TextTree, path: readonly string[]): Text | undefined {
  let entry: TextTree | Text | undefined = tree
  for (const name of path) {
    if (isText(entry) || !Object.hasOwn(entry, name)) return undefined
    entry = entry[name]!
  }
  return isText(entry) ? entry : undefined
}

function textsOf(tree: TextTree, prefix: string): [MessageKey, Text][] {
  return Object.entries(tree).flatMap(([name, entry]) =>
    isText(entry) ? [[`${prefix}${name}` as MessageKey, entry]] : textsOf(entry, `${prefix}${name}.`),
  )
}
