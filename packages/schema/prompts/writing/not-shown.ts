import { blockMarkerPattern } from '../timeline/timed-video-prompt'

/** Whom and what the cut that begins there no longer shows, of those whom only its former words named. */
export interface PromptNotShown {
  startSeconds: number
  labels: string[]
}

const NOT_SHOWN = /^[^\S\n]*NOT SHOWN[^\S\n]*[:：](.*)(?:\n|$)/gimu

/** An answer without the lines in which the model says whom a rewritten picture no longer shows, and what those say. */
export function readNotShown(answer: string): { prompt: string; notShown?: PromptNotShown[] } {
  const starts = Array.from(answer.matchAll(blockMarkerPattern), ({ index, 1: start }) => ({ index, startSeconds: Number(start) }))
  const notShown = Array.from(answer.matchAll(NOT_SHOWN), ({ index, 1: told = '' }) => ({
    startSeconds: starts.findLast((start) => start.index < index)?.startSeconds ?? 0,
    labels: told.split(/[;；]/u).map((label) => label.trim().replace(/^[@＠]/u, '')),
  }))
  return notShown.length > 0 ? { prompt: answer.replace(NOT_SHOWN, '').trimEnd(), notShown } : { prompt: answer }
}
