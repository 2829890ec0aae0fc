import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'

const root = join(import.meta.dirname, '..')
/** Links, and names that begin with one of the top folders. */
const PATHS = /\]\(([^):#]+)\)|`((?:bench|bridge|e2e|main|packages|renderer|scripts|stand-ins)\/[\w./-]*)`/g

test.each(['README.md', 'CONTRIBUTING.md'])('each file that %s names is there', (guide) => {
  const paths = [...readFileSync(join(root, guide), 'utf8').matchAll(PATHS)].map(([, link, name]) => link ?? name!)
  expect(paths.length).toBeGreaterThan(3)
  expect(paths.filter((path) => !existsSync(join(root, path)))).toEqual([])
})
