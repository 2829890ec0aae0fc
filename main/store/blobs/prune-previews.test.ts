import { mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { prunePreviews } from './prune-previews'

const preview = (digit: string) => `${digit.repeat(64)}-thumbnail.webp`

test('deletes what was used longest ago, and nothing that is in use or not its own', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tovan-previews-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const hoursAgo = {
    [preview('a')]: 5,
    [preview('b')]: 4,
    [preview('c')]: 3,
    [preview('d')]: 0,
    [`${preview('e')}.12.tmp`]: 25,
    [`${preview('f')}.12.tmp`]: 23,
    'notes.txt': 99,
  }
  for (const [name, hours] of Object.entries(hoursAgo)) {
    writeFileSync(join(folder, name), '0123456789')
    const used = Date.now() / 1000 - hours * 3600
    utimesSync(join(folder, name), used, used)
  }
  const left = () => readdirSync(folder).sort()
  const kept = [preview('a'), preview('c'), preview('d'), `${preview('f')}.12.tmp`, 'notes.txt']
  expect(await prunePreviews(folder, (name) => name === preview('a'), { maxDiskBytes: 30, maxDiskEntries: 9 })).toBe(true)
  expect(left()).toEqual(kept)
  expect(await prunePreviews(folder, () => false, { maxDiskBytes: 99, maxDiskEntries: 0 })).toBe(false)
  expect(left()).toEqual(kept.slice(2))
})
