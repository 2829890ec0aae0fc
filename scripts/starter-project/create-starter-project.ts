// Draws the starter project and writes it as a package in one language. Run by `scripts/make-starter-project.mjs`.
import { spawn } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { createTovanAssetUrl } from '#schema/blob-hash'
import { captureMediaGenerationSettings } from '#schema/canvas/media-generation-settings'
import { worldAssetNodeSize } from '#schema/canvas/node-sizes'
import { serializeWorldStyle } from '#schema/production/styles/world-style'
import type { JsonRecord } from '#schema/record-reading'
import type { WorldAssetKind } from '#schema/records/world'
import { LocalStore } from '../../main/store'
import { drawHarbour, drawLighthouse, KEEPER_TAO, LIN_YUE, STORM_LANTERN } from './drawings'
import { STARTER_TEXTS } from './starter-texts'

/**
 * One fixed time for the style, nodes, links and canvas, so these do not differ from run to run.
 */
const TIME = '2024-06-01T18:00:00.000Z'
const SIZE = { width: 1280, height: 720 }
const SECONDS = 5
const FRAMES_PER_SECOND = 24
const GENERATION_SOURCE = { source: 'starter_project' }

/**
 * Has to be a key of `STARTER_TEXTS`; it also names the package file that is written.
 */
const language = process.argv[2] as keyof typeof STARTER_TEXTS
const texts = STARTER_TEXTS[language]

/**
 * Holds the store's data and the encoder's output file for this run only; the `finally` block
 * removes it.
 */
const folder = mkdtempSync(join(tmpdir(), 'tovan-starter-'))
const store = new LocalStore({ userDataFolder: folder })
try {
  await store.defaultVoices.initializeDefaultVoiceAssets('resources/default-voices')
  // What is generated beside our drawings looks like them.
  const style = { id: 'starter-style', ...texts.style, styleRefBlobs: [], createdAt: TIME, updatedAt: TIME }
  const world = store.worlds.createWorld({
    name: texts.world,
    style: serializeWorldStyle({ defaultProfileId: style.id, profiles: [style] }),
  })
  const project = store.projects.createProjectFromWorld(texts.project, world.id)

  const tao = await addAsset(world.id, 'character', KEEPER_TAO, { ...texts.tao, gender: 'male' })
  const linYue = await addAsset(world.id, 'character', LIN_YUE, { ...texts.linYue, gender: 'female' })
  const lighthouse = await addAsset(world.id, 'scene', drawLighthouse(0.76), texts.lighthouse)
  const harbour = await addAsset(world.id, 'scene', drawHarbour(0.5), texts.harbour)
  const lantern = await addAsset(world.id, 'prop', STORM_LANTERN, texts.lantern)

  // The two clips must be made one after the other, since `film` writes both to the same
  // `clip.mp4` and reads it back before it returns.
  const lamp = await addClip({ id: 'starter-lamp', ...texts.lamp, y: 0, draw: drawLighthouse, assets: [tao, lighthouse] })
  const boat = await addClip({ id: 'starter-boat', ...texts.boat, y: 720, draw: drawHarbour, assets: [linYue, harbour, lantern] })
  Object.assign(lamp.node.data, { starterRole: 'sample' })
  const { prompt, videoBlobHash } = boat.node.data
  // Keeps the prompt and the video's hash a second time, so the values the node started with
  // remain known after `prompt` or `videoBlobHash` changes.
  Object.assign(boat.node.data, { starterRole: 'practice', starterInitialPrompt: prompt, starterInitialBlobHash: videoBlobHash })

  const story = { ...nodeFacts('starter-story', texts.storyTitle), type: 'text-editor', x: -860, y: 0, width: 400, height: 400 }
  // This order sets the stacking: the story gets zIndex 1, the lamp's two assets 2 and 3, its clip
  // 4, the boat's three assets 5 to 7 and its clip 8.
  const nodes = [{ ...story, data: { text: texts.story, worldId: world.id } }, ...lamp.assetNodes, lamp.node, ...boat.assetNodes, boat.node]
  store.canvas.saveCanvasDocument(project.id, {
    id: 'starter',
    title: project.name,
    mode: 'solo',
    // No viewport: the canvas is then fitted into the window that first shows it, and is narrow enough to clear the guide.
    windows: nodes.map((node, index) => ({ ...node, zIndex: index + 1 })),
    connections: [...lamp.connections, ...boat.connections],
    groups: [],
    updatedAt: TIME,
  })
  console.log(await store.packages.exportProjectPackage(project.id, `resources/starter-projects/${language}.tovanproject`))
} finally {
  // The store keeps its data in the folder, so it is closed before the folder goes. Both happen
  // after a failure too.
  store.close()
  rmSync(folder, { recursive: true })
}

interface Asset {
  kind: WorldAssetKind
  id: string
  revision: number
  /** The data of a node that shows the asset. */
  data: JsonRecord
}

/**
 * Renders a drawing, stores the picture, makes a world asset from it and returns what a canvas
 * node needs to show that asset. `addClip` later uses `data` both for the node and for the
 * prompt's mention.
 */
async function addAsset(
  worldId: string,
  kind: WorldAssetKind,
  drawing: string,
  texts: { name: string; description: string; gender?: 'male' | 'female' },
): Promise<Asset> {
  // At 300 dpi instead of the usual 72, the 320 by 180 drawing is rendered about 1333 by 750 and
  // then shrunk to 1280 by 720. A lower density would mean enlarging a coarse picture.
  const data = await sharp(Buffer.from(drawing), { density: 300 }).resize(SIZE).webp({ quality: 88 }).toBuffer()
  const { blobHash } = await addMedia(data, 'image', 'image/webp', '.webp')
  const imageVersion = { source: 'uploaded', description: texts.description } as const
  const { entityId, assetId, world } = store.generatedWorldAssets.materializeGeneratedWorldAsset({
    worldId,
    kind,
    ...texts,
    blobHash,
    mimeType: 'image/webp',
    ...SIZE,
    imageVersion,
  })
  // The returned world keeps characters, scenes and props in separate lists, so the new entity is
  // looked for in all three. The `!` relies on its being in one of them.
  const { revision } = [...world.characters, ...world.scenes, ...world.props].find(({ id }) => id === entityId)!
  return {
    kind,
    id: entityId,
    revision,
    data: {
      kind: 'world_asset',
      worldId,
      entityType: kind,
      entityId,
      entityUri: `tovan://${kind}/${entityId}`,
      entityName: texts.name,
      instanceName: texts.name,
      description: texts.description,
      entityRevision: revision,
      attachmentId: assetId,
      previewBlobHash: blobHash,
      previewUrl: createTovanAssetUrl(blobHash),
      displayMode: 'compact',
    },
  }
}

/**
 * `y` is the top of the clip's row on the canvas, and `draw` gives the SVG for a time from 0 to 1.
 */
interface Clip {
  id: string
  title: string
  y: number
  draw: (time: number) => string
  prompt: string
  /** What the prompt mentions. */
  assets: Asset[]
}

/** A finished clip, with nodes for all that its prompt mentions. */
async function addClip({ id, title, y, draw, prompt, assets }: Clip) {
  const video = await addMedia(await film(draw), 'video', 'video/mp4', '.mp4')
  // The poster is the drawing at half time, the same moment as frame 60 of the 120 in the video.
  const frame = await sharp(Buffer.from(draw(0.5)), { density: 300 })
    .resize(SIZE)
    .png({ palette: true })
    .toBuffer()
  const poster = await addMedia(frame, 'image', 'image/png', '.png')
  // Stacks the assets in a column left of the clip, 40 apart. Node ids are built from the clip and
  // the asset's kind, such as `starter-lamp-scene`, so a clip can have only one asset of each kind
  // before ids and links collide.
  const assetNodes = assets.map((asset, index) => ({
    ...nodeFacts(`${id}-${asset.kind}`, String(asset.data.entityName)),
    type: 'world-asset',
    x: -360,
    y: y + index * (worldAssetNodeSize.height + 40),
    ...worldAssetNodeSize,
    data: asset.data,
  }))
  // Mentions and asset nodes come from the same array in the same order, which is why the index
  // finds the node that belongs to a mention.
  const mentions = assets.map(({ kind, id: entityId, data }, index) => ({
    id: `world-entity:${kind}:${entityId}`,
    label: data.entityName,
    source: 'world_asset',
    kind,
    worldId: data.worldId,
    entityId,
    previewUrl: data.previewUrl,
    windowId: assetNodes[index]?.id,
  }))
  const sourceIds = assetNodes.map((node) => node.id)
  // Kept apart from the node because it is used twice: spread into the node's data, and captured
  // in `generationSource` as the settings behind the result.
  const settings = {
    prompt,
    promptSource: 'user',
    promptMentionReferences: mentions,
    aspectRatioId: '16:9',
    videoResolution: '720p',
    videoDurationSeconds: SECONDS,
  }
  const node = {
    ...nodeFacts(id, title),
    type: 'video-generation',
    x: 0,
    y,
    width: 640,
    height: 360,
    data: {
      ...settings,
      // So that the prompt comes back with the clip, from the history.
      generationSource: { ...GENERATION_SOURCE, nodeGenerationSettings: captureMediaGenerationSettings(settings) },
      generationModeSelectionSource: 'default',
      worldId: assets[0]?.data.worldId,
      promptMentionReferenceWindowIds: sourceIds,
      promptMentionAutoReferenceWindowIds: sourceIds,
      renderedAspectRatioId: '16:9',
      videoDurationSource: 'default',
      status: 'complete',
      completedAt: TIME,
      videoBlobHash: video.blobHash,
      resultUrl: createTovanAssetUrl(video.blobHash),
      videoMimeType: 'video/mp4',
      videoSizeBytes: video.sizeBytes,
      videoWidth: SIZE.width,
      videoHeight: SIZE.height,
      videoResultDurationSeconds: SECONDS,
      videoPosterBlobHash: poster.blobHash,
      videoPosterSourceBlobHash: video.blobHash,
      videoPosterMimeType: 'image/png',
    } as JsonRecord,
  }
  // Each link runs from an asset to the clip and takes its id from the asset's node, so it is as
  // unique as that node's id.
  const connections = sourceIds.map((sourceId) => ({ id: `${sourceId}-link`, fromWindowId: sourceId, toWindowId: id, createdAt: TIME }))
  return { node, assetNodes, connections }
}

function nodeFacts(id: string, title: string) {
  return { id, title, updatedAt: TIME }
}

function addMedia(data: Buffer, kind: 'image' | 'video', mimeType: string, extension: string) {
  // Pictures have no length, so they get null; videos get the same 5 seconds that `film` encodes.
  const durationSeconds = kind === 'video' ? SECONDS : null
  return store.blobs.writeAssetBuffer({
    data,
    kind,
    mimeType,
    extension,
    ...SIZE,
    durationSeconds,
    generationSource: GENERATION_SOURCE,
    fileName: `starter${extension}`,
  })
}

/**
 * Draws the frames one by one and pipes them as raw pixels into ffmpeg, then reads the finished
 * file into memory. ffmpeg has to be on the path.
 */
async function film(draw: (time: number) => string): Promise<Buffer> {
  const path = join(folder, 'clip.mp4')
  // Raw video has no header, so these values are all that tells ffmpeg where a frame ends: 1280 ×
  // 720 × 3 = 2,764,800 bytes. They must match what the loop writes.
  const input = ['-f', 'rawvideo', '-pix_fmt', 'rgb24', '-s', `${SIZE.width}x${SIZE.height}`, '-r', String(FRAMES_PER_SECOND), '-i', '-']
  const video = ['-c:v', 'libx264', '-preset', 'veryslow', '-crf', '19', '-tune', 'animation', '-pix_fmt', 'yuv420p']
  // The filter converts RGB with the bt709 matrix and the other options label the file
  // accordingly. With only one of the two, players would show shifted colours.
  const colors = ['-vf', 'scale=out_color_matrix=bt709', '-colorspace', 'bt709', '-color_primaries', 'bt709', '-color_trc', 'bt709']
  // `faststart` puts the index at the front, so playback can begin before the whole file is
  // loaded. The bitexact flag and the dropped metadata keep version and source details out of the
  // file.
  const file = ['-movflags', '+faststart', '-fflags', '+bitexact', '-map_metadata', '-1', path]
  const encoder = spawn('ffmpeg', ['-v', 'error', '-y', ...input, ...colors, ...video, ...file], { stdio: ['pipe', 'inherit', 'inherit'] })
  // Listens before the first frame is written, so that a failed start or an early exit is not
  // missed.
  const done = new Promise((resolve, reject) => encoder.once('error', reject).once('close', resolve))
  const frames = SECONDS * FRAMES_PER_SECOND
  // Time runs from 0 to 119/120 and does not reach 1, where a motion that repeats would show its
  // first position again.
  for (let frame = 0; frame < frames; frame += 1) {
    const picture = sharp(Buffer.from(draw(frame / frames)), { density: 300 })
    // An SVG is rendered with transparency, but `rgb24` has three bytes per pixel, so the fourth
    // channel must go.
    const pixels = await picture.resize(SIZE).removeAlpha().raw().toBuffer()
    // Waits when the pipe is full. Otherwise up to 120 frames, some 330 MB, could queue in memory
    // while the encoder works.
    if (!encoder.stdin.write(pixels)) await new Promise((resolve) => encoder.stdin.once('drain', resolve))
  }
  // The encoder finishes its file only once its input ends, so this has to come before waiting for
  // `done`.
  encoder.stdin.end()
  if ((await done) !== 0) throw new Error('ffmpeg failed.')
  return readFileSync(path)
}
