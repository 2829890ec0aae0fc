import { readFile, rename, rm } from 'node:fs/promises'
import { parentPort, Worker, workerData } from 'node:worker_threads'
import sharp from 'sharp'
import { readBmp } from './read-bmp'

// The bundler gives this module a chunk of its own, since it is only ever loaded with `import()`, and the worker runs that same
// chunk. Imports that the rest of the program shares would bring the whole program into the worker.

export interface PreviewJob {
  id: string
  sourcePath: string
  targetPath: string
  /** Of the longer side, in pixels. */
  maxDimension: number
}

export interface PreviewAnswer {
  id: string
  /** Why there is no preview. */
  error?: string
}

const ROLE = 'image-previews'

// It would keep the files open that it has read, and Windows lets nobody move those.
sharp.cache(false)

export function startPreviewWorker(): Worker {
  const { url } = import.meta
  if (!url.endsWith('.ts')) return new Worker(new URL(url), { workerData: ROLE })
  // From the source, as in tests.
  return new Worker(`import('tsx/esm/api').then(({ tsImport }) => tsImport('${url}', '${url}'))`, { workerData: ROLE, eval: true })
}

if (workerData === ROLE) parentPort?.on('message', (job: PreviewJob) => void answer(job))

async function answer(job: PreviewJob): Promise<void> {
  const error = await makePreview(job).then(() => undefined, String)
  parentPort?.postMessage({ id: job.id, error } satisfies PreviewAnswer)
}

async function makePreview({ sourcePath, targetPath, maxDimension }: PreviewJob): Promise<void> {
  const temporary = `${targetPath}.${process.pid}.tmp`
  try {
    const bitmap = await readBmp(sourcePath)
    // Shows of a damaged image what there is, as browsers do. By its path it would be opened several times, and a file that
    // moves to another folder meanwhile would be empty for good.
    const image = bitmap ? sharp(bitmap.pixels, { raw: bitmap }) : sharp(await readFile(sourcePath), { failOn: 'none' })
    // Browsers show a WebP as it lies, whatever its EXIF data asks, and the preview stands in for that picture.
    if ((await image.metadata()).format !== 'webp') image.autoOrient()
    await image
      .resize({ width: maxDimension, height: maxDimension, fit: 'inside', withoutEnlargement: true })
      .webp({ quality: 86 })
      .toFile(temporary)
    await rename(temporary, targetPath)
  } finally {
    await rm(temporary, { force: true })
  }
}
