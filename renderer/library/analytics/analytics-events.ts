/** Everything that is ever told about how the studio is used. */
export interface AnalyticsEvents {
  'app opened': { runtime: 'browser_preview' | 'desktop'; environment: 'production' }
  'project created': { source: 'blank' | 'world' }
  'project opened': { source: 'library' }
  'world opened': { source: 'library' }
  'world created': { source: 'blank' }
  'world package imported': { import_mode: string }
  'project package exported': { embed_world: boolean }
  'project package imported': { import_mode: string }
  'media imported': { source: 'canvas_drop'; image_count: number; video_count: number; audio_count: number }
  'generation started': GenerationFacts
  'generation completed': GenerationFacts
  'generation failed': GenerationFacts & { error_code: string }
  'media replaced': { source: 'canvas_upload'; media_kind: string }
}

/**
 * Shared by the started, completed and failed events, so the facts of a run have the same names at
 * its start and end; a failure adds its error_code. As a type alias it fits the Record<string,
 * unknown> that AnalyticsClient.capture takes, which an interface would not.
 */
export type GenerationFacts = { media_kind: 'image' | 'video'; generation_mode: string; is_recovery: boolean }
