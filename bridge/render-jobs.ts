import type { GeneratedImageAsset } from '#schema/generation/results'
import type { DirectorStageData } from '#schema/production/director-stage/director-stage'
import type { DirectorStageCapture } from '#schema/production/director-stage/director-stage-capture'
import type { JsonRecord } from '#schema/record-reading'
import type { GeneratedAssetInput } from './local-store/files'

/**
 * What the main process can have rendered. Images travel as data URLs. A mask is an opaque PNG of its input's size:
 * black may be edited, white is kept.
 */
interface RenderJobs {
  capture_director_stage: {
    request: { data: DirectorStageData; cameraIds: string[] }
    result: { captures: DirectorStageCapture[] }
  }
  inspect_image_edit: {
    request: { source: string; input: string; mask?: string }
    result: { sourceWidth: number; sourceHeight: number; outputWidth: number; outputHeight: number }
  }
  normalize_image_edit: {
    /** `source` is the run's generation source, `asset` the provider's result with a data URL as its `imageUrl`. */
    request: { source: JsonRecord; asset: GeneratedImageAsset }
    /** Nothing has to be stored when the provider's image serves as it is. */
    result: { storedInput: GeneratedAssetInput | null; width: number; height: number }
  }
  prepare_image_edit: {
    request: {
      operation: 'mask' | 'outpaint' | 'crop'
      dataUrl: string
      regions?: { x: number; y: number; width: number; height: number }[]
      aspectRatio?: string
      alignment?: 'center' | 'start' | 'end'
    }
    result: { width: number; height: number; outputs: Partial<Record<'input' | 'mask' | 'image', RenderedImage>> }
  }
}

export interface RenderedImage {
  dataUrl: string
  width: number
  height: number
}

export type RenderJobKind = keyof RenderJobs

export type DesktopRenderJob<Kind extends RenderJobKind = RenderJobKind> = { [K in Kind]: { kind: K } & RenderJobs[K]['request'] }[Kind]

export type DesktopRenderResult<Kind extends RenderJobKind = RenderJobKind> = { [K in Kind]: { kind: K } & RenderJobs[K]['result'] }[Kind]

export type RenderMessage = { result: DesktopRenderResult } | { error: string }

/** What the worker's page offers as `window.tovanRenderWorker`. It can ask for nothing itself. */
export interface RenderWorkerPage {
  run(job: DesktopRenderJob): Promise<RenderMessage>
}
