import { CANVAS_EXTERNAL_BATCH_MAXIMUM, type CanvasFileImport, type GeneratedAssetInput } from '#bridge/local-store/files'
import { isRecord } from '#schema/record-reading'
import type { GeneratedAsset } from '../blobs/asset-intake'
import {
  optionalJsonObject,
  optionalNumber,
  optionalRequiredString,
  optionalString,
  requireNonEmptyArray,
  requireRecord,
  requireString,
} from './argument-readers'

const MOST_ASSET_FILES = 50

type AssetFileImport = { kind?: string; extensions?: string[] }

export function importAssetFileInput(value: unknown): AssetFileImport {
  if (value === undefined || value === null) return {}
  const { kind, extensions } = requireRecord(value, 'Import asset input')
  return {
    kind: optionalString(kind, 'Asset kind') ?? undefined,
    extensions: Array.isArray(extensions) ? extensions.map((extension) => requireString(extension, 'Asset extension')) : undefined,
  }
}

export function importAssetFilePathsInput(paths: unknown, options: unknown): [filePaths: string[], options: AssetFileImport] {
  if (!Array.isArray(paths) || paths.length < 1 || paths.length > MOST_ASSET_FILES) {
    throw new Error(`Asset file batch must contain between 1 and ${MOST_ASSET_FILES} files.`)
  }
  return [paths.map((path) => requireString(path, 'Asset file path')), importAssetFileInput(options)]
}

export function canvasExternalMediaImportInput(value: unknown): CanvasFileImport {
  const label = 'Canvas external media'
  if (!isRecord(value)) throw new Error(`${label} import input must be an object.`)
  const files = requireNonEmptyArray(value.files, `${label} import requires at least one file.`)
  if (files.length > CANVAS_EXTERNAL_BATCH_MAXIMUM) {
    throw new Error(`${label} import supports at most ${CANVAS_EXTERNAL_BATCH_MAXIMUM} files.`)
  }
  return {
    projectId: requireString(value.projectId, 'Project id'),
    files: files.map((file, index) => {
      const name = `${label} ${index + 1}`
      if (!isRecord(file)) throw new Error(`${name} must be an object.`)
      return { windowId: requireString(file.windowId, `${name} window id`), filePath: requireString(file.filePath, `${name} file path`) }
    }),
  }
}

export function storeGeneratedAssetInput(value: unknown): GeneratedAsset & GeneratedAssetInput {
  const input = requireRecord(value, 'Generated asset input')
  const dataUrl = optionalRequiredString(input.dataUrl, 'Generated asset data URL')
  const base64Data = optionalRequiredString(input.base64Data, 'Generated asset base64 data')
  if (!dataUrl && !base64Data) throw new Error('Generated asset input must include dataUrl or base64Data.')
  return {
    kind: optionalString(input.kind, 'Generated asset kind') ?? undefined,
    mimeType: optionalString(input.mimeType, 'Generated asset mime type') ?? null,
    dataUrl,
    base64Data,
    fileName: optionalString(input.fileName, 'Generated asset file name') ?? undefined,
    width: optionalNumber(input.width, 'Generated asset width') ?? null,
    height: optionalNumber(input.height, 'Generated asset height') ?? null,
    durationSeconds: optionalNumber(input.durationSeconds, 'Generated asset duration seconds') ?? null,
    generationSource: optionalJsonObject(input.generationSource, 'Generated asset source') ?? undefined,
  }
}
