/*
 * Moves real files in a new folder for each test and checks what lies on the disk afterwards. The
 * promise functions that `moveWithoutOverwrite` calls are spied on, so they do their work until a
 * test makes one of them fail, which leads the move into its fallbacks and its undoing. The tree
 * is built and checked with the synchronous functions of `node:fs`, which the queued failures
 * don't touch.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { copyFile, link, rename, unlink } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { newFolder } from '../test-folder'
import { moveWithoutOverwrite } from './safe-move'

vi.mock('node:fs/promises', { spy: true })

/**
 * Each file holds its own first name as text, so that reading it tells which file has ended up
 * there.
 */
function createTree() {
  const root = newFolder()
  mkdirSync(join(root, 'source/inner'), { recursive: true })
  for (const name of ['source/a', 'source/inner/b', 'taken']) writeFileSync(join(root, name), name)
  return (name: string) => join(root, name)
}

test.each([
  { source: 'source/a', target: 'taken', code: 'EEXIST' },
  { source: 'source', target: 'taken', code: 'EEXIST' },
  { source: 'source', target: 'source/inner/deeper', code: 'EINVAL' },
])('$source is not moved to $target', async ({ source, target, code }) => {
  const path = createTree()
  await expect(moveWithoutOverwrite(path(source), path(target))).rejects.toMatchObject({ code })
  expect(['source/a', 'taken'].map((name) => readFileSync(path(name), 'utf8'))).toEqual(['source/a', 'taken'])
})

test('a folder that cannot be renamed moves piece by piece, and all goes back when one piece cannot', async () => {
  const path = createTree()
  // The first refusal meets the rename of `source` and sends it to the piecewise move. There `a`
  // goes by link, so the second refusal meets the rename of `inner`, and `a` has to go back.
  vi.mocked(rename).mockRejectedValueOnce({ code: 'EPERM' }).mockRejectedValueOnce({ code: 'EIO' })
  await expect(moveWithoutOverwrite(path('source'), path('target'))).rejects.toMatchObject({ code: 'EIO' })
  expect([readdirSync(path('source')), existsSync(path('target'))]).toEqual([['a', 'inner'], false])
  vi.mocked(rename).mockRejectedValueOnce({ code: 'EPERM' })
  // As Windows answers for files that OneDrive keeps.
  vi.mocked(link).mockRejectedValueOnce({ code: 'UNKNOWN' })
  await moveWithoutOverwrite(path('source'), path('target'))
  expect([readFileSync(path('target/inner/b'), 'utf8'), existsSync(path('source'))]).toEqual(['source/inner/b', false])
})

test('where a file can only be copied, its new name stands for the whole file or for nothing', async () => {
  const path = createTree()
  // This refusal lasts for every later `link`, so it has to be reset when the test ends.
  vi.mocked(link).mockRejectedValue({ code: 'EPERM' })
  onTestFinished(() => void vi.mocked(link).mockReset())
  // The copy goes to a temporary name, which is why `moved` doesn't exist even with half of the
  // file written.
  vi.mocked(copyFile).mockImplementationOnce(async (_, target) => {
    writeFileSync(target as string, 'half')
    expect(existsSync(path('moved'))).toBe(false)
    throw Object.assign(new Error('unplugged'), { code: 'EIO' })
  })
  await expect(moveWithoutOverwrite(path('source/a'), path('moved'))).rejects.toMatchObject({ code: 'EIO' })
  await expect(moveWithoutOverwrite(path('source/a'), path('taken'))).rejects.toMatchObject({ code: 'EEXIST' })
  // The whole listing is compared, so a temporary file left behind would fail here, too.
  expect([readdirSync(path('')).sort(), readFileSync(path('taken'), 'utf8')]).toEqual([['source', 'taken'], 'taken'])
  await moveWithoutOverwrite(path('source/a'), path('moved'))
  expect([existsSync(path('source/a')), readFileSync(path('moved'), 'utf8')]).toEqual([false, 'source/a'])
})

test('on Windows a file that a virus scanner holds for a moment moves all the same', async () => {
  const path = createTree()
  const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('win32')
  onTestFinished(() => platform.mockRestore())
  vi.mocked(unlink).mockRejectedValueOnce({ code: 'EBUSY' })
  await moveWithoutOverwrite(path('source/a'), path('moved'))
  expect([existsSync(path('source/a')), readFileSync(path('moved'), 'utf8')]).toEqual([false, 'source/a'])
})

test('on Windows a folder that an open file keeps from moving leaves no trace in its place, which is watched', async () => {
  const path = createTree()
  const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('win32')
  vi.mocked(rename).mockRejectedValue({ code: 'EPERM' })
  onTestFinished(() => {
    platform.mockRestore()
    vi.mocked(rename).mockReset()
  })
  // A folder's time changes when an entry is made in it, even if that is removed again.
  // Nanoseconds as a bigint keep differences that a rounded number could lose.
  const lastChange = () => statSync(path(''), { bigint: true }).mtimeNs
  const before = lastChange()
  await expect(moveWithoutOverwrite(path('source'), path('moved'))).rejects.toMatchObject({ code: 'EPERM' })
  await expect(moveWithoutOverwrite(path('source'), path('taken'))).rejects.toMatchObject({ code: 'EEXIST' })
  expect(lastChange()).toBe(before)
})
