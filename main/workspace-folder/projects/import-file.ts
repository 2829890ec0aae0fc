/*
 * Reads one file of a project folder into the form that its kind needs, together with a hash of
 * its content. Pictures, videos and sounds are examined and then registered with the store at
 * their own path; texts and scripts are read and decoded at once. A storyboard comes back as bytes
 * with a function to read them later. Files that can't be decoded, or don't fit their kind, make
 * the import fail.
 */
import { readFile } from 'node:fs/promises'
import { basename } from 'node:path'
import { type GeneratedScript, isGeneratedScript } from '#schema/production/generated-script'
import { decodeText } from '#schema/scripts/decode-text'
import { importScriptSpreadsheet } from '#schema/scripts/spreadsheets/spreadsheet-import'
import type { ImportedCanvasMedia } from '../../store/blobs/asset-intake'
import { getCanvasExternalMediaDescriptor } from '../../store/canvas/canvas-external-media'
import { readImage } from '../../store/requests/canvas-file-imports'
import type { ProjectFileKind } from '../formats'
import type { FolderContext } from '../service/folder-context'
import { hashContent } from './node-content'

export type ImportedProjectFile = { blobHash: string } & (
  | { kind: 'image' | 'video' | 'audio'; media: ImportedCanvasMedia }
  | { kind: 'text'; text: string }
  | { kind: 'script'; script: GeneratedScript }
  /** Most are found to be the studio's own, and need no reading. */
  | { kind: 'storyboard'; bytes: Uint8Array; read: ReadWorkbook; earlier: readonly Uint8Array[] }
)

type ReadWorkbook = (bytes: Uint8Array, options?: { isOwnWorkbook: boolean }) => GeneratedScript

const PROBE_TIMEOUT_MS = 15_000

/** Media become blobs where they lie. A text's hash is that of its UTF-8 form, whatever the file's encoding is. */
export async function importProjectFile(
  context: FolderContext,
  path: string,
  kind: ProjectFileKind,
  owner: { projectId: string; windowId: string },
): Promise<ImportedProjectFile> {
  if (kind === 'image' || kind === 'video' || kind === 'audio') {
    // Comes before the import, so a file that can't be decoded throws before it reaches the store.
    const facts = kind === 'image' ? await describeImage(path) : await describeMedia(context, path, kind)
    const media = await context.store.assets.importCanvasExternalMedia(path, {
      ...owner,
      kind,
      ...facts,
      preserveSourcePath: true,
      signal: context.reading.signal,
    })
    // Has to follow the import, which yields the hash to keep for this path.
    context.store.blobs.forgetOtherBlobsAt(path, media.blobHash)
    return { kind, blobHash: media.blobHash, media }
  }
  const bytes = await readFile(path)
  if (kind === 'storyboard') {
    return {
      kind,
      blobHash: hashContent(bytes),
      bytes,
      // Parsing waits until this is called, so a broken workbook doesn't fail the import itself.
      // The workbook is a parameter because the earlier versions are read with it too.
      read: (workbook, options) => importScriptSpreadsheet({ bytes: workbook, fileName: basename(path), locale: 'zh', ...options }),
      earlier: context.earlierWorkbooks.get(path) ?? [],
    }
  }
  const text = decodeText(bytes)
  if (kind === 'text') return { kind, blobHash: hashContent(text), text }
  const script: unknown = JSON.parse(text)
  // Catches JSON that is well formed but no script; malformed JSON has already thrown in the line
  // above.
  if (!isGeneratedScript(script)) throw new Error(`Workspace script JSON is invalid: ${path}`)
  // Hashes the raw bytes, unlike for a text: the same script with other spacing or encoding gets
  // another hash.
  return { kind, blobHash: hashContent(bytes), script }
}

async function describeImage(path: string) {
  const image = await readImage(path).catch((cause: unknown) => {
    throw new Error(`Workspace image could not be decoded: ${path}`, { cause })
  })
  // The null gives pictures the same fields as describeMedia returns.
  return { ...image, durationSeconds: null }
}

async function describeMedia({ deps }: FolderContext, path: string, kind: 'video' | 'audio') {
  const descriptor = getCanvasExternalMediaDescriptor(path)
  // The path's descriptor must agree with the kind asked for, so a video passed as audio is turned
  // down before the probe runs.
  if (descriptor?.kind !== kind) throw new Error(`Unsupported Workspace media: ${path}`)
  const found = await deps.probeMedia(path, kind, { timeoutMs: PROBE_TIMEOUT_MS })
  if (!found) throw new Error(`Workspace media could not be decoded: ${path}`)
  return { mimeType: descriptor.mimeType, width: found.width, height: found.height, durationSeconds: found.durationSeconds }
}
