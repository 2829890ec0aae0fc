// Taking a project with 1 GB of media to another machine, against copying the media files to the disk.
// Run with `npm run bench packages`.
import { randomFillSync } from 'node:crypto'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { copyFile, open } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { LocalStore } from '../main/store'

const MB = 1024 * 1024
const ROUNDS = 5
/** A few clips and many pictures. */
const FILE_SIZES = [...Array.from({ length: 8 }, () => 100 * MB), ...Array.from({ length: 100 }, () => 2 * MB)]

/**
 * The stores, the package and the copies all lie in here, so that one removal at the end clears
 * everything, even after a failure.
 */
const folder = mkdtempSync(join(tmpdir(), 'tovan-bench-'))
const packagePath = join(folder, 'project.tovanproject')
try {
  const here = openStore('here')
  const { projectId, filePaths } = await createProject(here)
  // Starts once the project is there, so that filling its files doesn't count as growth. It then
  // covers the copies, exports and imports of all rounds together.
  const memory = watchMemory()
  const times = { copy: [] as number[], export: [] as number[], import: [] as number[] }
  for (let round = 0; round < ROUNDS; round++) {
    // The three take turns within a round, so that a slow spell of the machine touches them all.
    // The import needs the package that the export has just written.
    times.copy.push(await timeOf(() => copyFiles(filePaths)))
    times.export.push(await timeOf(() => here.packages.exportProjectPackage(projectId, packagePath)))
    // A new folder every round, so that the import finds no media of an earlier one.
    const there = openStore(`there-${round}`)
    times.import.push(await timeOf(() => there.packages.importProjectPackage(packagePath)))
    there.close()
    // Makes room again: each import leaves about 1 GB behind.
    rmSync(there.userDataFolder, { recursive: true })
  }
  here.close()
  const copyMs = median(times.copy)
  console.log(`copy 1 GB                      ${copyMs.toFixed(0)} ms`)
  for (const step of ['export', 'import'] as const) {
    const ms = median(times[step])
    console.log(`${step} a project of 1 GB       ${ms.toFixed(0)} ms: ${(ms / copyMs).toFixed(2)}`)
  }
  console.log(`memory that it takes           ${(memory.stop() / MB).toFixed(0)} MB`)
} finally {
  rmSync(folder, { recursive: true })
}

function openStore(name: string): LocalStore {
  const userDataFolder = join(folder, name)
  mkdirSync(userDataFolder)
  return new LocalStore({ userDataFolder })
}

async function createProject(store: LocalStore): Promise<{ projectId: string; filePaths: string[] }> {
  const project = store.projects.createProject('Storm')
  const filePaths: string[] = []
  const windows: object[] = []
  for (const size of FILE_SIZES) {
    const facts = { kind: 'image', mimeType: 'image/png', width: 1, height: 1, durationSeconds: null, generationSource: {} }
    // Random bytes give every file different contents and can hardly be compressed. The buffer
    // needs no zeros first, as each byte is overwritten.
    const data = randomFillSync(Buffer.allocUnsafe(size))
    const { blobHash, filePath } = await store.blobs.writeAssetBuffer({ ...facts, data, fileName: 'image.png', extension: '.png' })
    filePaths.push(filePath)
    // Each file gets a node that refers to it by its hash. The hash serves as the node's id as
    // well, which works because no two files are alike.
    windows.push({ id: blobHash, type: 'image-generation', data: { status: 'complete', imageBlobHash: blobHash } })
  }
  store.canvas.saveCanvasDocument(project.id, { windows })
  return { projectId: project.id, filePaths }
}

async function copyFiles(filePaths: readonly string[]): Promise<void> {
  const target = mkdtempSync(join(folder, 'copy-'))
  for (const filePath of filePaths) {
    const copyPath = join(target, basename(filePath))
    await copyFile(filePath, copyPath)
    const copy = await open(copyPath)
    // Waits until the data is on the disk; otherwise the copy could be timed while much of it is
    // still in the system's cache.
    await copy.datasync()
    await copy.close()
  }
  rmSync(target, { recursive: true })
}

/** What the process grows by at most, in bytes. */
function watchMemory(): { stop(): number } {
  globalThis.gc?.()
  // The resident memory of the whole process, so buffers and native code count along with the
  // JavaScript heap.
  const before = process.memoryUsage.rss()
  let most = before
  const timer = setInterval(() => {
    most = Math.max(most, process.memoryUsage.rss())
  }, 10)
  return {
    stop() {
      clearInterval(timer)
      // The peak starts at the first reading, so the growth is never negative. Without a call of
      // stop the timer would keep the process running.
      return most - before
    },
  }
}

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

function median(values: number[]): number {
  // Sorts the caller's list in place, which loses the order of the rounds. Of five values it takes
  // the third; an empty list gives 0.
  return values.sort((a, b) => a - b)[values.length >> 1] ?? 0
}
