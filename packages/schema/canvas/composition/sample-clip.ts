import type { CompositionClip } from './composition-clip'

/** For tests and benchmarks: all of a video of six seconds, on the main track. */
export function createSampleClip(id: string, fields: Partial<CompositionClip> = {}): CompositionClip {
  return {
    id,
    blobHash: `blob-${id}`,
    mediaKind: 'video',
    track: 0,
    startOffset: 0,
    trimStart: 0,
    trimEnd: 6,
    durationSeconds: 6,
    ...fields,
  }
}
