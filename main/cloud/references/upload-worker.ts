import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { parentPort, Worker, workerData } from 'node:worker_threads'
import sharp from 'sharp'

// The bundler gives this module a chunk of its own, since it is only ever loaded with `import()`, and the worker runs that same
// chunk. Imports that the rest of the program shares would bring the whole program into the worker.

export interface UploadJob {
  sourcePath: string
  sourceHash: string
}

const ROLE = 'upload-copy'
const MAX_SIDE = 8192
const MAX_PIXELS = 24_000_000

/** It says when it is ready, and answers one job with `{ bytes }`, which are null when there is no copy. */
export function startUploadWorker(): Worker {
  const { url } = import.meta
  if (!url.endsWith('.ts')) return new Worker(new URL(url), { workerData: ROLE })
  // From the source, as in tests.
  return new Worker(`import('tsx/esm/api').then(({ tsImport }) => tsImport('${url}', '${url}'))`, { workerData: ROLE, eval: true })
}

if (workerData === ROLE) {
  parentPort?.once('message', (job: UploadJob) => void answer(job))
  parentPort?.postMessage('ready')
}

async function answer(job: UploadJob): Promise<void> {
  parentPort?.postMessage({ bytes: await encodeUploadWebp(job).catch(() => null) })
}

async function encodeUploadWebp({ sourcePath, sourceHash }: UploadJob): Promise<Uint8Array | null> {
  const source = await readFile(sourcePath)
  if (`sha256:${createHash('sha256').update(source).digest('hex')}` !== sourceHash) return null
  const image = sharp(source, { limitInputPixels: MAX_PIXELS })
  const { width, height } = await image.metadata()
  // The copy has no EXIF data to say that a phone was held upright.
  return Math.max(width, height) > MAX_SIDE ? null : image.autoOrient().webp({ quality: 90 }).toBuffer()
}
