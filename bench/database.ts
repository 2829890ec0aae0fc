// Reads and writes through the repositories, against the same statements on the bare driver with the JSON they hold.
// Run with `npm run bench database`; at most 1.3 is wanted.
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { CanvasDocumentRepository, openDatabase, ProjectRepository, WorldRepository } from '../main/db'
import { againstAim } from './figures/against-aim'

const WORKSPACE = 'workspace_local_shared'
const TIME = '2024-01-01T00:00:00.000Z'
const ROUNDS = 60
const JSON_COLUMNS = ['text', 'lore', 'style', 'dna', 'voiceProfile', 'metadata', 'generationSource']

const folder = mkdtempSync(join(tmpdir(), 'tovan-bench-'))
const path = join(folder, 'studio.sqlite3')
const db = openDatabase(path)
const [projectId = ''] = fillProjects(db, 5000)
const worldId = fillWorld(db, 1000)
const canvas = { windows: Array.from({ length: 2000 }, (_, index) => canvasNode(index)), connections: [] }
repositories(db).canvases.save(projectId, canvas)

compareSaves()
compareReads('load a canvas of 2,000 nodes', ({ canvases }) => canvases.get(projectId))
compareReads('list 5,000 projects', ({ projects }) => projects.list())
compareReads('read a world of 1,000 assets', ({ worlds }) => worlds.getWorld(worldId))

db.close()
rmSync(folder, { recursive: true })

function repositories(connection: Database.Database) {
  const accessible = () => [WORKSPACE]
  return {
    canvases: new CanvasDocumentRepository(connection),
    projects: new ProjectRepository(connection, accessible, () => WORKSPACE),
    worlds: new WorldRepository(connection, accessible, (id = WORKSPACE) => ({ id, ownerId: null })),
  }
}

function compareSaves(): void {
  const { canvases } = repositories(db)
  const update = db.prepare(
    'UPDATE canvas_documents SET document_json = ?, updated_at = ?, revision = revision + 1 WHERE project_id = ? AND revision = ?',
  )
  let revision = canvases.getSnapshot(projectId)?.revision ?? 0
  compare(
    'save a canvas of 2,000 nodes',
    () => canvases.saveIfRevision(projectId, canvas, revision++),
    () => update.run(JSON.stringify(canvas), new Date().toISOString(), projectId, revision++),
  )
  if (canvases.getSnapshot(projectId)?.revision !== revision) throw new Error('Not every save was stored.')
}

/** Notes the statements that a read runs, and runs them again without the repository. */
function compareReads(name: string, read: (from: ReturnType<typeof repositories>) => unknown): void {
  const traced = new Database(path)
  const calls: { text: string; parameters: unknown[] }[] = []
  const prepare = traced.prepare.bind(traced)
  traced.prepare = ((text: string) => {
    const statement = prepare(text)
    for (const method of ['all', 'get'] as const) {
      const run = statement[method].bind(statement)
      statement[method] = (...parameters: unknown[]) => {
        calls.push({ text, parameters })
        return run(...parameters) as unknown[]
      }
    }
    return statement
  }) as typeof traced.prepare
  read(repositories(traced))
  traced.close()

  const ours = repositories(db)
  const statements = calls.map(({ text, parameters }) => ({ statement: db.prepare<unknown[], Record<string, unknown>>(text), parameters }))
  compare(
    name,
    () => read(ours),
    () => statements.map(({ statement, parameters }) => readRows(statement.all(...parameters))),
  )
}

/** The least that turns rows into records: parse their JSON, look for the files they name. */
function readRows(rows: Record<string, unknown>[]): Record<string, unknown>[] {
  const [first = {}] = rows
  const jsonColumns = JSON_COLUMNS.filter((column) => column in first)
  for (const row of rows) {
    for (const column of jsonColumns) if (typeof row[column] === 'string') row[column] = JSON.parse(row[column])
    if ('filePath' in first) row.filePath = existsSync(String(row.filePath))
  }
  return rows
}

/** Both take turns, so that whatever else the machine does slows down both. */
function compare(name: string, ours: () => unknown, bare: () => unknown): void {
  const times = { ours: [] as number[], bare: [] as number[] }
  for (let round = 0; round < ROUNDS; round++) {
    times.ours.push(timeOf(ours))
    times.bare.push(timeOf(bare))
  }
  const [oursMs, bareMs] = [median(times.ours), median(times.bare)]
  console.log(`${name.padEnd(30)} ${oursMs.toFixed(2)} ms, bare driver ${bareMs.toFixed(2)} ms: ${againstAim(oursMs / bareMs, 1.3)}`)
}

function timeOf(work: () => unknown): number {
  globalThis.gc?.()
  const start = performance.now()
  work()
  return performance.now() - start
}

function median(values: number[]): number {
  return values.sort((a, b) => a - b)[values.length >> 1] ?? 0
}

function canvasNode(index: number): object {
  return {
    id: `node-${index}`,
    type: 'image-generation',
    position: { x: (index % 50) * 320, y: Math.floor(index / 50) * 280 },
    size: { width: 300, height: 260 },
    data: {
      prompt: 'A lantern-lit harbour at dusk, seen from the sea wall. '.repeat(6),
      imageBlobHash: blobHash(index),
      aspectRatio: '16:9',
    },
  }
}

function blobHash(number: number): string {
  return `sha256:${String(number).padStart(64, '0')}`
}

function fillProjects(connection: Database.Database, count: number): string[] {
  const { projects } = repositories(connection)
  const ids = Array.from({ length: count }, (_, index) => `project-${index}`)
  connection.transaction(() => {
    for (const id of ids) {
      const times = { createdAt: TIME, updatedAt: TIME }
      projects.upsert({ id, workspaceId: WORKSPACE, name: `Project ${id}`, documentStorageKey: id, activeWorldId: null, ...times })
    }
  })()
  return ids
}

/** Characters, each with its sheet on disk. */
function fillWorld(connection: Database.Database, count: number): string {
  const { worlds } = repositories(connection)
  const world = worlds.createWorld({ name: 'Harbour' })
  const image = join(folder, 'image.png')
  writeFileSync(image, '')
  const file = connection.prepare(
    `INSERT INTO asset_files (id, blob_hash, file_path, availability, created_at, updated_at) VALUES (?, ?, ?, 'available', '', '')`,
  )
  connection.transaction(() => {
    for (let index = 0; index < count; index++) {
      const hash = blobHash(index)
      const character = worlds.createCharacter(world.id, { name: `Sailor ${index}`, dna: { profile: 'Weathered and kind. '.repeat(10) } })
      const generationSource = { source: 'image_generation', prompt: 'A weathered sailor, front and side view. '.repeat(5) }
      worlds.attachCharacterAsset(character.id, { role: 'character_sheet', blobHash: hash, generationSource })
      file.run(`file-${index}`, hash, image)
    }
  })()
  return world.id
}
