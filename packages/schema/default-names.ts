/** What a project is called until somebody names it, with a number, in the language of that day. */
export const DEFAULT_PROJECT_NAMES = { en: 'Untitled project', zh: '未命名项目', ja: '無題のプロジェクト' }

/** Projects and nodes keep the name that they got in another language. */
export const isDefaultName = (name: string, defaults: Record<string, string>): boolean =>
  Object.values(defaults).some((base) => isAutomaticNumberedName(name, base))

/** "Untitled project 2" of "Untitled project", and "Text2" of "Text". */
export function isAutomaticNumberedName(givenName: string, givenBase: string): boolean {
  const name = givenName.normalize('NFKC').trim()
  const base = givenBase.normalize('NFKC').trim()
  return name.startsWith(base) && /^ ?\d*$/.test(name.slice(base.length))
}
