// Packs the production guide's documents into the one file that the program reads.
import { createHash } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

const FOLDER = join(import.meta.dirname, '../main/agent-skill')
const TOOL_TABLE = join(import.meta.dirname, '../packages/schema/records/production-tools.ts')

export function packGuide() {
  const paths = readdirSync(FOLDER, { recursive: true })
    .map((path) => path.replaceAll('\\', '/'))
    .filter((path) => /\.(?:md|json|yaml)$/.test(path))
  // The same digest whatever line ends the checkout has.
  const documents = Object.fromEntries(
    paths
      .sort((one, other) => (one < other ? -1 : 1))
      .map((path) => [path, readFileSync(join(FOLDER, path), 'utf8').replaceAll('\r\n', '\n')]),
  )
  // Read as text, since this script runs before anything is compiled.
  const toolBindings = [...readFileSync(TOOL_TABLE, 'utf8').matchAll(/^ {2}(\w+): \{ kind: /gm)].map(([, name]) => name).sort()
  const { provenance, ...about } = JSON.parse(documents['manifest.json'])
  const manifest = { ...about, toolBindings, provenance }
  documents['manifest.json'] = JSON.stringify(manifest, null, 2)
  return JSON.stringify({ manifest, digest: createHash('sha256').update(JSON.stringify(documents)).digest('hex'), documents })
}
