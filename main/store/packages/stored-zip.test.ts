/*
 * Checks the store's zip reader and writer against independent zip libraries: what the writer
 * makes is listed by yauzl, and what yazl makes is read by the reader. Each test gets a new
 * temporary folder and a path in it, which are removed afterwards. Refusals are tested by changing
 * the bytes of a valid archive or by building one with other options.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buffer, text } from 'node:stream/consumers'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { openPromise } from 'yauzl'
import { type EndOptions, ZipFile } from 'yazl'
import { readStoredZip, type StoredZip } from './stored-zip-reader'
import { createStoredZip } from './stored-zip-writer'

let folder: string
let path: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tovan-zip-'))
  path = join(folder, 'a.zip')
})
afterEach(() => rmSync(folder, { recursive: true }))

/** An archive as other programs write them. */
async function createOtherZip(
  entries: Record<string, string>,
  entryOptions: object = {},
  endOptions: Partial<EndOptions> = {},
): Promise<Buffer> {
  const zip = new ZipFile()
  // The entry options come after the default, so a caller can turn compression on.
  for (const [name, data] of Object.entries(entries)) zip.addBuffer(Buffer.from(data), name, { compress: false, ...entryOptions })
  zip.end({ comment: '', forceZip64Format: false, ...endOptions })
  return buffer(zip.outputStream)
}

const readText = (zip: StoredZip, name: string) => text(zip.readChunks(name))

test('writes archives that other programs read', async () => {
  await createStoredZip(path, async (zip) => {
    await zip.addJson('data/a.json', ['雨'])
    await zip.addJson('empty.json', null)
  })
  const names: string[] = []
  for await (const entry of (await openPromise(path)).eachEntry()) names.push(entry.fileName)
  expect(names).toEqual(['data/a.json', 'empty.json'])
  expect(await readStoredZip(path, (zip) => zip.readJson('data/a.json'))).toEqual(['雨'])
})

/**
 * The mode 0o120777 has the file type bits of a symbolic link. The reader is expected to return
 * the entry's bytes as plain text all the same.
 */
const readable = [
  { name: 'a plain one', entry: {}, end: {} },
  { name: 'one with a comment', entry: { fileComment: 'PK' }, end: { comment: 'Packed by hand' } },
  { name: 'one in the format for large archives', entry: { forceZip64Format: true }, end: { forceZip64Format: true } },
  { name: 'one whose entries want to be links', entry: { mode: 0o120777 }, end: {} },
]
for (const { name, entry, end } of readable) {
  test(`reads archives of other programs: ${name}`, async () => {
    writeFileSync(path, await createOtherZip({ '雨.txt': '/etc/passwd', 'b.json': '{"a":1}', empty: '' }, entry, end))
    const read = (zip: StoredZip) => Promise.all([readText(zip, '雨.txt'), zip.readJson('b.json'), readText(zip, 'empty')])
    expect(await readStoredZip(path, read)).toEqual(['/etc/passwd', { a: 1 }, ''])
  })
}

/** Lists its entry often enough to unpack to far more than the archive holds. */
function repeatEntry(archive: Buffer): Buffer {
  // The end record is 22 bytes long when the archive has no comment, as here. Its field at offset
  // 16 says where the central directory starts.
  const end = archive.length - 22
  const start = archive.readUInt32LE(end + 16)
  const directory = Buffer.concat(Array.from({ length: 60_000 }, () => archive.subarray(start, end)))
  const endRecord = Buffer.from(archive.subarray(end))
  // The total entry count at offset 10 is a 16-bit field, and 60,000 still fits. The size at
  // offset 12 has to match the longer directory.
  endRecord.writeUInt16LE(60_000, 10)
  endRecord.writeUInt32LE(directory.length, 12)
  return Buffer.concat([archive.subarray(0, start), directory, endRecord])
}

const INVALID_DIRECTORY = 'Invalid .world package central directory.'
const MISSING_END = 'Invalid .world package: missing end of central directory.'
/**
 * Half an archive has lost the end record. Without its first 500 bytes an archive keeps that
 * record, but the directory offset in it is 500 too high.
 */
const refused = [
  { name: 'no archive', change: () => Buffer.from('{}'), message: MISSING_END },
  { name: 'half an archive', change: (zip: Buffer) => zip.subarray(0, zip.length / 2), message: MISSING_END },
  { name: 'an archive without its beginning', change: (zip: Buffer) => zip.subarray(500), message: INVALID_DIRECTORY },
  { name: 'entries that share their data', change: repeatEntry, message: INVALID_DIRECTORY },
  {
    name: 'compressed entries, which may hold anything',
    // Ignores the archive passed in, since this case needs one that was compressed from the start.
    change: () => createOtherZip({ 'a.json': '0'.repeat(100_000) }, { compress: true }),
    message: 'Compressed .world entries are not supported in P0.',
  },
]
for (const { name, change, message } of refused) {
  test(`refuses ${name}`, async () => {
    writeFileSync(path, await change(await createOtherZip({ 'a.json': '0'.repeat(1000) })))
    await expect(readStoredZip(path, (zip) => readText(zip, 'a.json'))).rejects.toThrow(message)
  })
}

test('notices damaged data', async () => {
  const archive = await createOtherZip({ 'a.json': '[12345]' })
  // The entry is stored uncompressed, so its text can be found in the archive. It becomes [92345],
  // which has the same length and is still valid JSON, so parsing alone would not notice the
  // change.
  archive.write('9', archive.indexOf('12345'))
  writeFileSync(path, archive)
  await expect(readStoredZip(path, (zip) => zip.readJson('a.json'))).rejects.toThrow('Invalid package: a.json is damaged.')
})

test('leaves the earlier file alone when an archive fails', async () => {
  writeFileSync(path, 'earlier')
  const failing = createStoredZip(path, async (zip) => {
    await zip.addJson('a.json', 1)
    throw new Error('The disk is full.')
  })
  await expect(failing).rejects.toThrow('The disk is full.')
  // The folder listing also shows that no partly written archive stays beside the earlier file.
  expect([readdirSync(folder), readFileSync(path, 'utf8')]).toEqual([['a.zip'], 'earlier'])
})
