import { readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'

const PREVIEW = /^[0-9a-f]{64}-(?:thumbnail|preview)\.webp$/
const TEMPORARY = /^[0-9a-f]{64}-(?:thumbnail|preview)\.webp\.\d+\.tmp$/

const ABANDONED_AFTER_MS = 24 * 60 * 60_000
/** A preview that was just made is about to be read. */
const IN_USE_MS = 60_000

export interface PreviewLimits {
  maxDiskBytes: number
  maxDiskEntries: number
}

const LIMITS: PreviewLimits = { maxDiskBytes: 1024 ** 3, maxDiskEntries: 20_000 }

/** Deletes the previews that were used longest ago until the rest fits. Answers whether it does. */
export async function prunePreviews(
  folder: string,
  isRequested: (name: string) => boolean,
  { maxDiskBytes, maxDiskEntries } = LIMITS,
): Promise<boolean> {
  const now = Date.now()
  const previews: { path: string; name: string; size: number; usedMs: number }[] = []
  for (const name of await readdir(folder)) {
    if (!PREVIEW.test(name) && !TEMPORARY.test(name)) continue
    const path = join(folder, name)
    const found = await stat(path).catch(() => null)
    // The worker has finished it meanwhile.
    if (!found) continue
    const { size, mtimeMs: usedMs } = found
    if (PREVIEW.test(name)) previews.push({ path, name, size, usedMs })
    else if (now - usedMs > ABANDONED_AFTER_MS) await rm(path, { force: true })
  }

  let count = previews.length
  let bytes = previews.reduce((sum, { size }) => sum + size, 0)
  const isOver = () => bytes > maxDiskBytes || count > maxDiskEntries
  for (const { path, name, size, usedMs } of previews.sort((a, b) => a.usedMs - b.usedMs)) {
    if (!isOver()) break
    if (isRequested(name) || now - usedMs <= IN_USE_MS) continue
    await rm(path, { force: true })
    count -= 1
    bytes -= size
  }
  return !isOver()
}
