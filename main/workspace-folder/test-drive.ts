/*
 * Plays a cloud drive in memory that syncs real folders on disk. The cloud has one version for
 * each path, and each side remembers the version it has and the file stamps it saw last. A stamp
 * that differs from the disk calls for an upload, and a version that differs from the cloud's
 * calls for a download. One step carries out one of these, picked by the given random function, so
 * a test repeats it until it returns false. Versions are compared by identity, so the maps must
 * share the same objects.
 */
import { mkdirSync, readdirSync, readFileSync, renameSync, rmdirSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, extname, join } from 'node:path'
import { temporaryNameMark } from './formats'

interface Version {
  /**
   * Null stands for a deletion. Such a version stays in the cloud, so that the other sides learn
   * of it.
   */
  content: Buffer | null
  modifiedAtMs: number
  number: number
}

interface Side {
  root: string
  /** By path, the version of the drive that this computer has. */
  known: Map<string, Version>
  /** What the drive's program has seen there last. */
  seen: Map<string, string>
}

/** Numbers that are the same in each run. */
export function createRandom(seed: number): (below: number) => number {
  let state = seed * 2654435761 + 12345
  return (below) => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    // The shift by zero makes the number unsigned, so the remainder lies between 0 and below - 1.
    return ((mixed ^ (mixed >>> 14)) >>> 0) % below
  }
}

/** A cloud drive that carries one file at a time between the folders of several computers, in any order. */
export class TestDrive {
  readonly #cloud = new Map<string, Version>()
  readonly #sides: Side[]
  readonly #random: (below: number) => number
  readonly log: string[] = []
  /** In the order in which they were met: random ids would give another order of files in each run. */
  readonly #ids: string[] = []
  #count = 0

  /** The folders hold the same by now. */
  constructor(roots: readonly string[], random: (below: number) => number) {
    this.#random = random
    this.#sides = roots.map((root) => ({ root, known: new Map(), seen: new Map() }))
    // With nothing seen before, each file of the first root counts as changed. The other roots are
    // not compared with it.
    for (const path of this.#listChanged({ root: roots[0]!, seen: new Map() })) {
      const version = this.#read(roots[0]!, path)
      this.#cloud.set(path, version)
      for (const side of this.#sides) side.known.set(path, version)
    }
    for (const side of this.#sides) side.seen = listFiles(side.root)
  }

  /** Carries one file in one direction. False when there is none. */
  step(): boolean {
    // These are closures, so nothing is carried until one is chosen. A path changed on both sides
    // appears twice, once for each direction.
    const moves = this.#sides.flatMap((side, at) => [
      ...this.#listChanged(side).map((path) => () => this.#upload(side, at, path)),
      ...[...this.#cloud].flatMap(([path, version]) => (side.known.get(path) === version ? [] : [() => this.#download(side, at, path)])),
    ])
    if (moves.length === 0) return false
    moves[this.#random(moves.length)]!()
    return true
  }

  #listChanged({ root, seen }: Pick<Side, 'root' | 'seen'>): string[] {
    const present = listFiles(root)
    // A path that is only in the stamps has been deleted, and one that is only on disk is new.
    const changed = [...new Set([...present.keys(), ...seen.keys()])].filter((path) => present.get(path) !== seen.get(path))
    const names = changed.map((path) => [this.#numberIds(path), path] as const)
    return names.sort(([one], [other]) => (one < other ? -1 : 1)).map(([, path]) => path)
  }

  /**
   * The first id met becomes 0000 and the second 0001, which keeps the sorting and the log the
   * same in each run.
   */
  #numberIds(path: string): string {
    return path.replace(/[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}/g, (id) => {
      if (!this.#ids.includes(id)) this.#ids.push(id)
      return String(this.#ids.indexOf(id)).padStart(4, '0')
    })
  }

  #read(root: string, path: string): Version {
    try {
      // A file that can't be read counts as deleted.
      return { content: readFileSync(join(root, path)), modifiedAtMs: Date.now(), number: ++this.#count }
    } catch {
      return { content: null, modifiedAtMs: 0, number: ++this.#count }
    }
  }

  #upload(side: Side, at: number, path: string): void {
    const own = this.#read(side.root, path)
    const present = this.#cloud.get(path)
    // Two nulls are equal, so a deletion that the cloud has already, or a file it never had, needs
    // no upload.
    const isSame = (present?.content ?? null) === own.content || (present?.content && own.content?.equals(present.content))
    const stamp = listFiles(side.root).get(path)
    if (stamp === undefined) side.seen.delete(path)
    else side.seen.set(path, stamp)
    if (isSame) {
      // Taking over the cloud's version object spares this side a download of the same bytes.
      if (present) side.known.set(path, present)
      return
    }
    // If both sides know version 1 and side 0 uploads version 2, a change on side 1 meets a
    // version that it doesn't know.
    const hasConflict = present !== undefined && side.known.get(path) !== present
    if (!hasConflict || present.content === null) {
      this.log.push(`${at} up ${this.#numberIds(path)}${own.content ? '' : ' (deleted)'}`)
      this.#cloud.set(path, own)
      side.known.set(path, own)
      return
    }
    this.log.push(`${at} conflict ${this.#numberIds(path)}${own.content ? '' : ' (deleted)'}`)
    // What one has deleted and another changed comes back. Of two changes the later one gets a name of its own.
    if (own.content) {
      // On side 1, "Hero.png" becomes "Hero (conflicted copy 1).png". The copy has no stamp and is
      // uploaded in a later step, while the cloud's version is still due for download under the
      // old name.
      const copy = `${path.slice(0, path.length - extname(path).length)} (conflicted copy ${at})${extname(path)}`
      renameSync(join(side.root, path), join(side.root, copy))
      side.seen.delete(path)
    }
  }

  #download(side: Side, at: number, path: string): void {
    // A local change goes first, or the download would overwrite it.
    if (this.#listChanged(side).includes(path)) return this.#upload(side, at, path)
    const version = this.#cloud.get(path)!
    const target = join(side.root, path)
    this.log.push(`${at} down ${this.#numberIds(path)}${version.content ? '' : ' (deleted)'}`)
    side.known.set(path, version)
    if (version.content) {
      mkdirSync(dirname(target), { recursive: true })
      // The rename puts the file in place complete, and the listing skips names that begin like
      // this one.
      const temporary = join(dirname(target), `.drive-${version.number}.tmp`)
      writeFileSync(temporary, version.content)
      // Drops the fraction of a second: 1999 ms becomes 1 s.
      const time = Math.floor(version.modifiedAtMs / 1000)
      utimesSync(temporary, time, time)
      renameSync(temporary, target)
      // Records the drive's own write, which would otherwise be listed as a local change.
      side.seen.set(path, listFiles(side.root).get(path)!)
    } else {
      rmSync(target, { force: true })
      side.seen.delete(path)
      removeEmptyFolders(side.root, dirname(target))
    }
  }
}

/**
 * Climbs until it meets the root or a folder that holds something. An error, as when a folder is
 * gone already, ends the climb quietly.
 */
function removeEmptyFolders(root: string, folder: string): void {
  try {
    for (let path = folder; path !== root && readdirSync(path).length === 0; path = dirname(path)) rmdirSync(path)
  } catch {}
}

/** The oldest first. */
function listFiles(root: string): Map<string, string> {
  const files: { path: string; size: number; mtimeMs: number }[] = []
  for (const entry of readdirSync(root, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name)
    if (!entry.isFile() || path.includes(temporaryNameMark) || entry.name.startsWith('.drive-')) continue
    const { size, mtimeMs } = statSync(path)
    files.push({ path: path.slice(root.length + 1), size, mtimeMs })
  }
  // A Map keeps the order of insertion, which is how the sorting reaches the callers.
  return new Map(files.sort((one, other) => one.mtimeMs - other.mtimeMs).map(({ path, size, mtimeMs }) => [path, `${size} ${mtimeMs}`]))
}
