import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { DEFAULT_VOICE_CATALOG } from '#schema/production/voices/voice-catalogue'

const FOLDER = join(import.meta.dirname, '../resources/default-voices')

test('the recordings that ship are those of the catalogue', () => {
  const hashes = DEFAULT_VOICE_CATALOG.map(({ id, relativePath }) => {
    return [
      id,
      `sha256:${createHash('sha256')
        .update(readFileSync(join(FOLDER, relativePath)))
        .digest('hex')}`,
    ]
  })
  expect(Object.fromEntries(hashes)).toEqual(Object.fromEntries(DEFAULT_VOICE_CATALOG.map((voice) => [voice.id, voice.sampleBlobHash])))
  expect(new Set(hashes.map(([, hash]) => hash)).size).toBe(39)
})
