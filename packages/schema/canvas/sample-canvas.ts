/*
 * Builds canvas data with predictable values, from a single node up to a document full of linked
 * productions. The small builders fill in defaults and let the caller's fields override them. The
 * large one starts from an empty document and has one script after another pushed into its arrays,
 * with nodes created before the connections and groups that refer to them. Ids are formed from
 * script and shot positions, which lets the parts of a production point to each other.
 */
import { createTovanAssetUrl } from '../blob-hash'
import type { JsonRecord } from '../record-reading'
import type { GeneratedScript } from '../production/generated-script'
import { createSampleAsset } from '../scripts/assets/sample-assets'
import { createSampleScript, createSampleShot } from '../scripts/sample-scripts'
import type { CanvasConnection, CanvasDocument, CanvasGroup, CanvasWindow } from './canvas-document'
import { getScriptBatchGroupId, groupFramePadding } from './canvas-group-rules'
import { getBoundsForItems } from './canvas-bounds'

export const SAMPLE_TIME = '2024-05-01T10:00:00.000Z'

/** For tests: a text node, unless another type is given. */
export function createSampleWindow(fields: Partial<CanvasWindow> & { id: string }): CanvasWindow {
  // The given fields come last and win. A given data object replaces the empty one as a whole, and
  // a field passed as undefined also overrides its default.
  return {
    type: 'text-editor',
    title: fields.id,
    x: 0,
    y: 0,
    width: 320,
    height: 320,
    zIndex: 1,
    data: {},
    updatedAt: SAMPLE_TIME,
    ...fields,
  }
}

/** For tests. */
export function createSampleConnection(fromWindowId: string, toWindowId: string, fields: Partial<CanvasConnection> = {}): CanvasConnection {
  // The id follows from both ends, so two connections between the same nodes share it unless the
  // caller gives another.
  return { id: `${fromWindowId}>${toWindowId}`, fromWindowId, toWindowId, createdAt: SAMPLE_TIME, ...fields }
}

/** For tests: a group with the frame that fits its members. */
export function createSampleGroup(id: string, members: readonly CanvasWindow[], fields: Partial<CanvasGroup> = {}): CanvasGroup {
  // Without bounds to fit, the frame falls back to zero size at the origin.
  const frame = getBoundsForItems(members, groupFramePadding) ?? { x: 0, y: 0, width: 0, height: 0 }
  const times = { createdAt: SAMPLE_TIME, updatedAt: SAMPLE_TIME }
  return { id, title: id, windowIds: members.map((window) => window.id), backgroundColor: 'gray', ...frame, ...times, ...fields }
}

/** For tests. */
export function createSampleDocument(windows: CanvasWindow[], fields: Partial<CanvasDocument> = {}): CanvasDocument {
  const viewport = { x: 0, y: 0, zoom: 1 }
  // The windows array is used as it is, not copied, while connections and groups are new arrays on
  // each call, so that documents can be filled by pushing without affecting one another.
  return {
    id: 'canvas',
    title: 'Rainy Night',
    mode: 'solo',
    viewport,
    windows,
    connections: [],
    groups: [],
    updatedAt: SAMPLE_TIME,
    ...fields,
  }
}

/**
 * For tests and measurements: a production as it grows in the studio, of about that many nodes. Every script has its text,
 * its characters, a picture and a video for each shot, and a composition of the videos.
 */
export function createSampleProduction(windowCount: number, shotsPerScript = 24): CanvasDocument {
  const document = createSampleDocument([])
  // The count is checked only between scripts, so the last one may overshoot. With 24 shots a
  // script adds 53 nodes: a text, the script, 2 characters, 24 pictures, 24 videos and a
  // composition. Asking for 100 gives 106.
  for (let index = 0; document.windows.length < windowCount; index += 1) addScript(document, index, shotsPerScript)
  return document
}

function addScript(document: CanvasDocument, index: number, shotCount: number): void {
  // Scripts stand in rows of eight: index 9 is at x 9000 and y 6000.
  const x = (index % 8) * 9000
  const y = Math.floor(index / 8) * 6000
  const name = `Episode ${index + 1}`
  // Must equal the id that add forms for the script node below, since the videos and their group
  // refer to the script by it.
  const scriptId = `script-${index}`
  const add = (kind: string, fields: Partial<CanvasWindow>): CanvasWindow => {
    // Fields may replace the id, which is needed where a script has several nodes of one kind. The
    // z-index puts each new node above those before it.
    const window = createSampleWindow({ id: `${kind}-${index}`, zIndex: document.windows.length + 1, ...fields })
    document.windows.push(window)
    return window
  }
  const connect = (from: CanvasWindow, to: CanvasWindow) => document.connections.push(createSampleConnection(from.id, to.id))

  const script = createEpisodeScript(name, scriptId, shotCount)
  const text = add('text', { title: name, x: x - 500, y, data: { text: script.shots.map((shot) => shot.visualDescription).join('\n') } })
  const scriptNode = add('script', {
    type: 'script',
    title: 'Production',
    x,
    y,
    width: 569,
    height: 569,
    data: { prompt: '', status: 'succeeded', script },
  })
  connect(text, scriptNode)
  const characters = script.characters.map((asset, position) =>
    add('character', {
      id: asset.worldAssetWindowId,
      type: 'world-asset',
      title: asset.name,
      ...{ x: x - 500, y: y + 700 + position * 350, width: 262, height: 262 },
      data: { kind: 'world_asset', worldId: 'world', entityType: 'character', entityId: asset.promotedEntityId, entityRevision: 1 },
    }),
  )
  const videos = script.shots.map((shot, position) => {
    // Five shots fill a row. Position 7 is in column 2 of row 1, at x + 4000 and y + 400. The
    // video starts 640 to the right of its picture, which is 569 wide, and the pair ends within
    // the 1300 of its column.
    const place = { x: x + 1400 + (position % 5) * 1300, y: y + Math.floor(position / 5) * 400, width: 569, height: 320 }
    const picture = add('picture', {
      id: `picture-${index}-${position}`,
      type: 'image-generation',
      title: `Shot ${shot.index}`,
      ...place,
      data: createPictureData(`${index}-${position}`, shot.visualDescription),
    })
    const video = add('video', {
      id: `video-${index}-${position}`,
      type: 'video-generation',
      title: `Shot ${shot.index}`,
      ...place,
      x: place.x + 640,
      data: createVideoData(`${index}-${position}`, scriptId, shot.id, shot.index),
    })
    connect(picture, video)
    return video
  })
  for (const video of videos) connect(characters[0]!, video)
  // The frame is computed once from its members, so the videos must all be placed by now.
  const videoGroup = createSampleGroup(getScriptBatchGroupId(scriptId, 'videos'), videos)
  document.groups.push(videoGroup)
  const composition = add('composition', {
    type: 'composition',
    title: `Cut ${index + 1}`,
    ...{ x: x + 8000, y, width: 569, height: 320 },
    data: {
      clips: videos.map((video) => ({
        id: `clip-${video.id}`,
        sourceWindowId: video.id,
        blobHash: video.data.videoBlobHash,
        durationSeconds: 6,
      })),
      clipOrderMode: 'automatic',
      aspectRatioId: '16:9',
      sourceGroupIds: [videoGroup.id],
    },
  })
  for (const video of videos) connect(video, composition)
}

function createEpisodeScript(title: string, scriptId: string, shotCount: number): GeneratedScript {
  const characters = ['Mara', 'Old Chen'].map((name, position) =>
    createSampleAsset({
      id: `${scriptId}-character-${position}`,
      name,
      promotedEntityId: `${scriptId}-entity-${position}`,
      promotedWorldId: 'world',
      worldAssetWindowId: `${scriptId}-character-node-${position}`,
    }),
  )
  // Every third shot has dialogue, 8 of 24, and the shots refer to the two characters in turn.
  const shots = Array.from({ length: shotCount }, (_, position) =>
    createSampleShot({
      id: `${scriptId}-shot-${position}`,
      index: position + 1,
      visualDescription: `Mara waits beneath the last lamp of Salt Street, umbrella low, ${position + 1} windows still lit.`,
      dialogueOrNarration: position % 3 === 0 ? 'Mara: He came back.' : undefined,
      speechMode: position % 3 === 0 ? 'dialogue' : 'none',
      referencedAssetIds: [characters[position % 2]!.id],
    }),
  )
  return createSampleScript(shots, { title, characters })
}

function createPictureData(key: string, prompt: string): JsonRecord {
  // The key is padded to 64 characters, not hashed. Pictures are padded with 0 and videos with f,
  // so a picture and a video with the same key still get different hashes.
  const imageBlobHash = `sha256:${key.padStart(64, '0')}`
  const generationSource = { source: 'canvas_image_generation', prompt, provider: 'cloud', aspectRatioId: '16:9' }
  return {
    ...{ prompt, status: 'complete', aspectRatioId: '16:9', renderedAspectRatioId: '16:9', targetAsset: { kind: 'shot_concept' } },
    ...{ imageBlobHash, imageUrl: createTovanAssetUrl(imageBlobHash), imageWidth: 2048, imageHeight: 1152, generationSource },
  }
}

function createVideoData(key: string, sourceScriptWindowId: string, sourceScriptShotId: string, sourceScriptShotIndex: number): JsonRecord {
  const videoBlobHash = `sha256:${key.padStart(64, 'f')}`
  // No prompt is stored, and takeOwnWork takes nothing from a node whose prompt source is the
  // script.
  return {
    ...{
      status: 'complete',
      promptSource: 'script',
      aspectRatioId: '16:9',
      generateAudio: true,
      voiceMode: 'voice_reference',
      worldId: 'world',
    },
    ...{ sourceScriptWindowId, sourceScriptShotId, sourceScriptShotIndex },
    ...{ videoBlobHash, resultUrl: createTovanAssetUrl(videoBlobHash), videoWidth: 1280, videoHeight: 720, videoResultDurationSeconds: 6 },
  }
}
