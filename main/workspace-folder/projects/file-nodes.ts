/*
 * Turns what was read from a workspace file into canvas nodes, new or updated. A new node gets a
 * size, a free place and starting data, and then takes the same path as an update: the file's
 * content is described as a patch and laid over the data. Storyboard workbooks go another way,
 * since their rows have to be merged with a script that may have changed in the studio meanwhile.
 * Nodes are copied, not changed in place.
 */
import { extname } from 'node:path'
import { type CanvasBox, type CanvasSize, getBoundsForItems } from '#schema/canvas/canvas-bounds'
import { unlessScriptIsDamaged } from '#schema/canvas/script-shots'
import { joinNamedStrangers } from '#schema/canvas/world-assets/named-strangers'
import { type GeneratedScript, type GeneratedScriptShot, isGeneratedScript } from '#schema/production/generated-script'
import { type JsonRecord, toRecord } from '#schema/record-reading'
import type { WorldBundle } from '#schema/records/world'
import { editScript } from '#schema/scripts/shots/storyboard-edits'
import type { ImportedProjectFile } from './import-file'
import { NODE_TYPES, scriptOf, type StoredNode } from './node-content'
import { followStudio, mergeWorkspaceStoryboard } from './storyboard-edits'

export type NodeFile = Exclude<ImportedProjectFile, { kind: 'storyboard' }>

const SIZES = { image: [569, 320], video: [569, 320], audio: [320, 180], text: [320, 320], script: [569, 569] } as const
/**
 * Columns are wider than the widest size, so neighbours in a row stay apart: 620 - 569 leaves 51.
 * The gap is used between rows only.
 */
const GRID = { columns: 4, columnWidth: 620, gap: 50 }

/** For a file that has appeared in the folder. `others` are the nodes that the canvas has. */
export function createFileNode(
  file: NodeFile,
  relativePath: string,
  { id, title, others }: { id: string; title: string; others: readonly StoredNode[] },
): StoredNode {
  const [width, height] = SIZES[file.kind]
  const now = new Date().toISOString()
  const canvasRole = 'external_reference'
  // Holds just what the file can't tell. The patch from describeContent is laid over it, so a key
  // in both would end with the file's value.
  const first = {
    image: { canvasRole, prompt: '', targetAsset: { kind: 'shot_concept', name: title, attachToWorld: false } },
    video: { canvasRole, prompt: '' },
    audio: { canvasRole },
    text: {},
    script: { prompt: '', sourceRefs: [], generatedAt: now },
  }[file.kind]
  // Nodes without a usable box are ignored for the place but still count for zIndex: with three
  // others, the new node gets 4.
  const place = { ...findPlace(others.flatMap(toBox), { width, height }), zIndex: others.length + 1 }
  return withFileContent({ id, type: NODE_TYPES[file.kind], title, ...place, width, height, data: first }, file, relativePath)
}

/** Free in the row of the lowest node, else below all: far from the others, it would shrink them out of sight when all is shown. */
function findPlace(taken: readonly CanvasBox[], { width, height }: CanvasSize): { x: number; y: number } {
  const bounds = getBoundsForItems(taken)
  if (!bounds) return { x: 0, y: 0 }
  const bottom = bounds.y + bounds.height
  // The first box that ends at the bottom edge gives the row its y. Sums of fractions can miss
  // that edge by a rounding error; then the row starts at the bottom itself.
  const y = taken.find((box) => box.y + box.height === bottom)?.y ?? bottom
  // Boxes that only touch don't overlap, hence >= and <=.
  const isFree = (x: number) =>
    taken.every((box) => box.x >= x + width || box.x + box.width <= x || box.y >= y + height || box.y + box.height <= y)
  // Columns are counted from the left edge of all nodes, and only four are tried, even if the row
  // has room further right.
  const x = Array.from({ length: GRID.columns }, (_, column) => bounds.x + column * GRID.columnWidth).find(isFree)
  // After four texts of height 320 at y 0, the fifth finds no column and goes to 0 + 320 + 50 =
  // 370.
  return x === undefined ? { x: bounds.x, y: bottom + GRID.gap } : { x, y }
}

/**
 * Gives a list so that flatMap drops a node whose position or size is missing or not finite. One
 * NaN among the boxes would spoil the comparisons in findPlace.
 */
function toBox({ x, y, width, height }: StoredNode): CanvasBox[] {
  return [x, y, width, height].every(Number.isFinite) ? [{ x, y, width, height } as CanvasBox] : []
}

/** The node keeps its place, its prompt and all else that the file says nothing of. */
export function withFileContent(node: StoredNode, file: NodeFile, relativePath: string): StoredNode {
  return withData(node, describeContent(file, relativePath, toRecord(node.data)))
}

/** Tells also whether the workbook lacks what the studio has changed since a spreadsheet program opened it. */
export function withStoryboard(
  node: StoredNode,
  { bytes, read, earlier }: Extract<ImportedProjectFile, { kind: 'storyboard' }>,
  world: WorldBundle | null,
): { edited: StoredNode; isBehind: boolean } {
  // Without a script there is nothing to merge with, so the workbook is taken whole, and read
  // without the isOwnWorkbook option.
  const current = scriptOf(node)
  if (!current) {
    const edited = withData(node, { status: 'succeeded', script: read(bytes), shotGroupingStatus: 'idle', promptCompositionStatus: 'idle' })
    return { edited, isBehind: false }
  }
  const readOwn = (workbook: Uint8Array) => read(workbook, { isOwnWorkbook: true })
  const saved = readOwn(bytes)
  // The result is compared by identity below: followStudio has to hand back `saved` itself when it
  // adds nothing, or the workbook counts as behind.
  const followed = followStudio(current, saved, earlier.map(readOwn))
  const merged = mergeWorkspaceStoryboard(current, followed)
  const script = world ? editScript(merged, (told) => joinNamedStrangers(current, told, world)) : merged
  // An unchanged script leaves the very same node, with its old updatedAt.
  return { edited: script === current ? node : withData(node, { script }), isBehind: followed !== saved }
}

function withData(node: StoredNode, patch: JsonRecord): StoredNode {
  // The merge is shallow. A key that the patch lacks keeps its value, while a key that is present
  // with undefined overwrites it.
  return { ...node, data: { ...toRecord(node.data), ...patch }, updatedAt: new Date().toISOString() }
}

/** A program that saves the file once more doesn't know which prompts its last correction has put out of date. */
function withPromptStatuses(read: GeneratedScript, { shots }: GeneratedScript): GeneratedScript {
  const former = new Map(shots.map((shot) => [shot.id, shot]))
  const follow = (shot: GeneratedScriptShot): GeneratedScriptShot => {
    const known = former.get(shot.id)
    // The mark is carried over only while the final prompt is the one that was stale. If the file
    // brings another prompt, the shot stays as read.
    if (known?.finalPromptStatus !== 'stale' || known.finalPrompt !== shot.finalPrompt) return shot
    const { finalPromptStatus, finalPromptWrittenFrom } = known
    return { ...shot, finalPromptStatus, finalPromptWrittenFrom }
  }
  return { ...read, shots: read.shots.map(follow) }
}

/** A field without a value takes the node's former one away. */
function describeContent(file: NodeFile, relativePath: string, before: JsonRecord): JsonRecord {
  const importedAt = new Date().toISOString()
  if (file.kind === 'script') {
    const { script } = before
    // Its prompts may be out of date by the edit.
    const edit = () => (isGeneratedScript(script) ? editScript(script, () => withPromptStatuses(file.script, script)) : file.script)
    return { status: 'succeeded', script: unlessScriptIsDamaged(file.script, edit) }
  }
  if (file.kind === 'text') {
    // The case of the extension doesn't matter, so Rain.MD is md; whatever isn't .md counts as
    // txt.
    const format = extname(relativePath).toLowerCase() === '.md' ? 'md' : 'txt'
    return { text: file.text, editorMode: 'editing', sourceDocument: { format, fileName: relativePath, importedAt } }
  }
  const { kind, media } = file
  const origin = { source: 'local_workspace_folder', sourceKind: 'workspace-file', relativePath, importedAt }
  // The origin is spread last, so it wins over an earlier one, while other keys of the former
  // generationSource survive.
  const generationSource = { ...toRecord(before.generationSource), ...origin }
  const common = {
    [`${kind}BlobHash`]: media.blobHash,
    [`${kind}MimeType`]: media.mimeType,
    [`${kind}SizeBytes`]: media.sizeBytes,
    generationSource,
  }
  // A null becomes undefined but its key stays in the patch, so the length of a former file can't
  // linger on the node.
  const durationSeconds = media.durationSeconds ?? undefined
  if (kind === 'audio') return { ...common, audioAssetFilePath: media.filePath, durationSeconds }
  const picture = {
    ...common,
    status: 'complete',
    [`${kind}Width`]: media.width ?? undefined,
    [`${kind}Height`]: media.height ?? undefined,
  }
  return kind === 'image'
    ? { ...picture, imageUrl: undefined }
    : { ...picture, videoAssetFilePath: media.filePath, videoResultDurationSeconds: durationSeconds, completedAt: importedAt }
}
