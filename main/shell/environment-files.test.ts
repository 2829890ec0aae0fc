import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { loadDesktopEnvFiles, parseEnvLine } from './environment-files'

const lines = [
  { line: ' export KEY = value ', expected: { name: 'KEY', value: 'value' } },
  { line: 'KEY="a = b # c"', expected: { name: 'KEY', value: 'a = b # c' } },
  { line: "KEY='it''s'", expected: { name: 'KEY', value: "it''s" } },
  { line: 'KEY="', expected: { name: 'KEY', value: '"' } },
  { line: 'KEY=', expected: { name: 'KEY', value: '' } },
  { line: 'exported=1', expected: { name: 'exported', value: '1' } },
  { line: '  # KEY=value', expected: null },
  { line: '=value', expected: null },
  { line: 'KEY', expected: null },
  { line: '1KEY=value', expected: null },
  { line: 'MY-KEY=value', expected: null },
]
test.each(lines)('reads $line', ({ line, expected }) => expect(parseEnvLine(line)).toEqual(expected))

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'environment-files-'))
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

/** The environment after a start in the folder "work" of a program in the folder "program". */
function load(files: Record<string, string>, environment: NodeJS.ProcessEnv = {}, packaged = false) {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    writeFileSync(join(folder, name), text)
  }
  loadDesktopEnvFiles({ rootFolder: join(folder, 'program'), packaged, environment, workingFolder: join(folder, 'work') })
  return environment
}

test('what the process was given wins, then the first file that names a variable', () => {
  const files = {
    'work/.env.local': 'A=local\r\nB=local',
    'work/.env': 'A=work\nGIVEN=work\nC=work',
    'program/.env': 'C=program\nD=program',
  }
  expect(load(files, { GIVEN: '' })).toEqual({
    GIVEN: '',
    A: 'local',
    B: 'local',
    C: 'work',
    D: 'program',
    TOVAN_DESKTOP_ENV_FILE: join(folder, 'work/.env.local'),
  })
})

test('what PowerShell writes is read', () => {
  const file = join(folder, 'key')
  writeFileSync(file, '\ufeffKEY=名前\r\n', 'utf16le')
  expect(load({}, { ENV_FILE: file })).toMatchObject({ KEY: '名前' })
})

test('a file that is named is the only one, even when it is missing', () => {
  const files = { 'work/.env': 'A=1', 'work/named': 'B=2' }
  expect(load(files, { TOVAN_DESKTOP_ENV_FILE: 'missing', ENV_FILE: 'named' })).not.toHaveProperty('B')
  expect(load(files, { TOVAN_DESKTOP_ENV_FILE: ' ', ENV_FILE: 'named' })).toMatchObject({ B: '2' })
  expect(load(files, { ENV_FILE: 'named' })).not.toHaveProperty('A')
})

test('an installed program takes nothing from the folder that it happens to be started in', () => {
  expect(load({ 'work/.env': 'A=stranger', 'program/.env': 'B=own' }, {}, true)).toMatchObject({ B: 'own' })
  expect(load({}, { ENV_FILE: '.env' }, true)).not.toHaveProperty('A')
})
