import type { GeneratedScriptShot } from '../../production/generated-script'
import { blockMarkerPattern, endWithFilm, formatVideoPromptTimelineRange } from './timed-video-prompt'

/** A prompt whose shot got other lengths and nothing else: its time ranges move with the cuts that they are in. */
export function retimeVideoPrompt(prompt: string, before: GeneratedScriptShot, after: GeneratedScriptShot): string {
  const [from, to] = [listBounds(before), listBounds(after)]
  if (from.length !== to.length) return prompt
  function move(seconds: number): number {
    const cut = from.findIndex((end) => seconds <= end)
    const [start = 0, end = 0, newStart = 0, newEnd = 0] = [from.at(cut - 1), from.at(cut), to.at(cut - 1), to.at(cut)]
    if (cut < 1 || seconds === end) return newEnd
    return Math.round((newStart + ((seconds - start) * (newEnd - newStart)) / (end - start)) * 10) / 10
  }
  return prompt.replace(blockMarkerPattern, (marker, start: string, end: string) =>
    formatVideoPromptTimelineRange(
      { startSeconds: move(Number(start)), endSeconds: move(Number(end)) },
      marker.includes('秒') ? 'zh' : 'en',
    ),
  )
}

/** Whether the prompt's last time range ends with the shot. */
export function isTimedAs(prompt: string, shot: GeneratedScriptShot): boolean {
  const end = [...prompt.matchAll(blockMarkerPattern)].at(-1)?.[2]
  return end !== undefined && Number(end) === listBounds(shot).at(-1)
}

function listBounds(shot: GeneratedScriptShot): number[] {
  const { timelineSegments: segments = [], durationSeconds } = endWithFilm(shot)
  return [0, ...(segments.length > 0 ? segments.map(({ endSeconds }) => endSeconds) : [durationSeconds])]
}
