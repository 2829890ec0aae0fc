import { mkdir, open, readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { NetworkSession } from '../../platform/network'
import { renameReplacingWithWindowsRetry } from '../../platform/shared-files'
import type { DesktopUpdatePackage } from './release-manifest'
import { verifyDownloadedPackage } from './verify-downloaded-package'

export interface PackageDownload {
  session: Pick<NetworkSession, 'fetch'>
  url: string
  expected: DesktopUpdatePackage
  /** Holds the newest package and nothing else. */
  folder: string
  signal: AbortSignal
  /** Counts what an earlier attempt has brought too. */
  onProgress: (bytes: number) => void
}

/**
 * Resolves with the path of the package once the file is the signed one. A transfer that was cut off goes on where it ended,
 * also from another server, and a package that is there already isn't fetched again.
 */
export async function downloadPackage(download: PackageDownload): Promise<string> {
  const { expected, folder } = download
  const path = join(folder, expected.fileName)
  const isThere = await verifyDownloadedPackage(path, expected).then(
    () => true,
    () => false,
  )
  if (isThere) return path

  const partName = `${Buffer.from(expected.sha512, 'base64').toString('hex').slice(0, 32)}.part`
  const part = join(folder, partName)
  await mkdir(folder, { recursive: true })
  for (const name of await readdir(folder)) if (name !== partName) await rm(join(folder, name), { recursive: true })
  await transfer(part, download)
  try {
    await verifyDownloadedPackage(part, expected)
  } catch (error) {
    await rm(part, { force: true })
    throw error
  }
  await renameReplacingWithWindowsRetry(part, path)
  return path
}

async function transfer(part: string, { session, url, expected, signal, onProgress }: PackageDownload): Promise<void> {
  const { sizeBytes } = expected
  const present = await stat(part).then(
    ({ size }) => size,
    () => 0,
  )
  if (present === sizeBytes) return
  const range = present > 0 && present < sizeBytes ? { range: `bytes=${present}-` } : undefined
  const response = await session.fetch(url, { headers: { ...range, 'accept-encoding': 'identity' }, signal })
  if (!response.ok || !response.body) throw new Error(`Update package unavailable: HTTP ${response.status}.`)
  // A server may send the whole file instead.
  const start = response.status === 206 ? Number(/^bytes (\d+)-/.exec(response.headers.get('content-range') ?? '')?.[1] ?? 0) : 0

  let bytes = Math.min(start, present)
  const file = await open(part, 'a', 0o600)
  try {
    await file.truncate(bytes)
    for await (const chunk of response.body) {
      bytes += chunk.length
      if (bytes > sizeBytes) break
      await file.appendFile(chunk)
      onProgress(bytes)
    }
  } finally {
    await file.close()
  }
  if (bytes !== sizeBytes) throw new Error(`The update's transfer ended after ${bytes} of ${sizeBytes} bytes.`)
}
