// Writes down which style images ship with the program, by the hashes of their files, so that none is ever sent to a
// generator. Run it after every change of these images; covers of retired presets stay in renderer/style-old.
import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

const root = join(import.meta.dirname, '..')
const FOLDERS = ['renderer/style-presets', 'renderer/style-anchors', 'renderer/style-old']

export function listStyleImages() {
  const files = FOLDERS.map((folder) => join(root, folder))
    .filter((folder) => existsSync(folder))
    .flatMap((folder) => readdirSync(folder, { recursive: true }).map((file) => join(folder, file)))
    .filter((file) => /\.(?:webp|png|jpe?g)$/i.test(file))
  return [...new Set(files.map((file) => `sha256:${createHash('sha256').update(readFileSync(file)).digest('hex')}`))].sort()
}

if (process.argv[1] === import.meta.filename) {
  const hashes = listStyleImages().map((hash) => `  '${hash}',\n`)
  const list = hashes.length > 0 ? `[\n${hashes.join('')}]` : '[]'
  writeFileSync(
    join(root, 'packages/schema/production/styles/style-image-hashes.ts'),
    `// Written by scripts/list-style-images.mjs.\n\n/** The blob hashes of the style images that ship with the program. */\nexport const BUNDLED_STYLE_IMAGE_HASHES: ReadonlySet<string> = new Set<string>(${list})\n`,
  )
}
