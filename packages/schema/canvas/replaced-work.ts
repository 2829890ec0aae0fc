import type { JsonRecord } from '../record-reading'

/** A node's data as others see it: what an agent has replaced is for the undo of its own user. */
export function withoutReplacedWork(data: JsonRecord): JsonRecord {
  const { replacedFilm: _film, replacedStage: _stage, replacedStoryboard: _storyboard, ...others } = data
  const { replacedPrompt: _prompt, replacedStory: _story, ...shown } = others
  return shown
}
