export interface Migration {
  /** Four decimal digits. */
  version: string
  name: string
  sql: string
}

// The texts are part of the bundle, so an installed program needs no loose files.
const texts = import.meta.glob<string>('./*.sql', { query: '?raw', import: 'default', eager: true })

/** Every migration in the order in which they run. A text is never changed once a build with it is released. */
export const migrations: readonly Migration[] = Object.keys(texts)
  .sort()
  .map((path) => {
    const [, version, name] = /(\d{4})_(\w+)\.sql$/.exec(path) ?? []
    if (!version || !name) throw new Error(`${path} isn't named as a migration.`)
    return { version, name, sql: texts[path] ?? '' }
  })
