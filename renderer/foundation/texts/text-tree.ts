export const LOCALES = ['zh', 'en', 'ja'] as const

export type Locale = (typeof LOCALES)[number]

/** One text in every language of the interface. */
export type Text = Readonly<Record<Locale, string>>

/** Texts by name. A file of texts says `satisfies TextTree`, so that one without all three languages fails the type check. */
export interface TextTree {
  readonly [name: string]: Text | TextTree
}

/** The dotted keys of a tree, such as `common.actions.cancel`. */
export type KeyOf<Tree> = Tree extends unknown
  ? { [Name in keyof Tree & string]: Tree[Name] extends Text ? Name : `${Name}.${KeyOf<Tree[Name]>}` }[keyof Tree & string]
  : never

export const isText = (entry: Text | TextTree): entry is Text => typeof entry.en === 'string'
