import { spawn } from 'node:child_process'
import { createHash, randomBytes } from 'node:crypto'
import { once } from 'node:events'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { rename } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, onTestFinished, test, vi } from 'vitest'
import { blobFilePath, readChunks, storeBlobBytes, storeBlobFile } from './blob-files'

vi.mock('node:fs/promises', { spy: true })

const bytes = randomBytes(700_000)
const blobHash = `sha256:${createHash('sha256').update(bytes).digest('hex')}`

function newRoot(): string {
  const root = mkdtempSync(join(tmpdir(), 'tovan-blobs-'))
  onTestFinished(() => rmSync(root, { recursive: true, force: true }))
  return root
}

function filesIn(root: string): string[] {
  return readdirSync(root, { recursive: true, withFileTypes: true }).flatMap((entry) =>
    entry.isFile() ? join(entry.parentPath, entry.name) : [],
  )
}

test('a program that is killed while it stores a file leaves nothing under a blob name', async () => {
  const root = newRoot()
  const script = `
    import { storeBlobFile } from ${JSON.stringify(pathToFileURL(resolve('main/store/blobs/blob-files.ts')).href)}
    async function* source() {
      yield Buffer.alloc(700_000, 'half of the film')
      console.log('written')
      await new Promise((resolve) => setTimeout(resolve, 60_000))
    }
    await storeBlobFile(process.argv[1], source(), '.mp4')
  `
  const child = spawn(process.execPath, ['--import', 'tsx', '--input-type=module', '-e', script, root], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  await once(child.stdout, 'data')
  child.kill('SIGKILL')
  await once(child, 'close')

  const [leftover, ...others] = filesIn(root)
  expect(others).toEqual([])
  expect(statSync(leftover!).size).toBe(700_000)
  expect(existsSync(join(root, 'sha256'))).toBe(false)

  // Another program may still be writing it, so it goes only when nothing has touched it for long.
  await storeBlobBytes(root, bytes, '.mp4')
  expect(filesIn(root)).toContain(leftover)
  utimesSync(leftover!, 0, 0)
  await storeBlobFile(root, readChunks(blobFilePath(root, blobHash, '.mp4')), '.mov')
  expect(filesIn(root).sort()).toEqual([blobFilePath(root, blobHash, '.mov'), blobFilePath(root, blobHash, '.mp4')])
})

test('replaces a damaged file and leaves a good one alone', async () => {
  const root = newRoot()
  const { filePath } = await storeBlobBytes(root, bytes, '.png')
  const damaged = Buffer.from(bytes)
  damaged[650_000]! ^= 1
  for (const content of [damaged, bytes.subarray(0, 300_000)]) {
    writeFileSync(filePath, content)
    await storeBlobBytes(root, bytes, '.png')
    expect(readFileSync(filePath).equals(bytes)).toBe(true)
  }
  utimesSync(filePath, 1, 1)
  await storeBlobFile(root, readChunks(filePath), '.png')
  expect(statSync(filePath).mtimeMs).toBe(1000)
})

const failures = [
  { name: 'whose source fails half way', expectedHash: undefined, broken: true, message: 'The drive was pulled out.' },
  { name: 'with other bytes than promised', expectedHash: `sha256:${'0'.repeat(64)}`, broken: false, message: 'content hash check' },
]
test.each(failures)('keeps nothing of a file $name', async ({ expectedHash, broken, message }) => {
  const root = newRoot()
  async function* source() {
    yield bytes
    if (broken) throw new Error(message)
  }
  await expect(storeBlobFile(root, source(), '', expectedHash)).rejects.toThrow(message)
  expect(filesIn(root)).toEqual([])
})

test('a root that goes with its drive while a file is stored is not made again', async () => {
  const [drive, elsewhere] = [newRoot(), newRoot()]
  const root = join(drive, 'media')
  mkdirSync(root)
  async function* source() {
    yield bytes
    renameSync(root, join(elsewhere, 'media'))
  }
  await expect(storeBlobFile(root, source())).rejects.toThrow('ENOENT')
  await expect(storeBlobFile(root, readChunks(import.meta.filename))).rejects.toThrow('ENOENT')
  expect(readdirSync(drive)).toEqual([])
})

test('a virus scanner that looks at a new file on Windows does not keep it from being stored', async () => {
  const real = Object.getOwnPropertyDescriptor(process, 'platform')!
  onTestFinished(() => void Object.defineProperty(process, 'platform', real))
  Object.defineProperty(process, 'platform', { ...real, value: 'win32' })
  vi.mocked(rename).mockRejectedValueOnce(Object.assign(new Error('operation not permitted'), { code: 'EPERM' }))
  const { filePath } = await storeBlobBytes(newRoot(), bytes, '.mp4')
  expect(readFileSync(filePath).equals(bytes)).toBe(true)
})
