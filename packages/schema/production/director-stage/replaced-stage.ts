import { isRecord, type JsonRecord, toList } from '../../record-reading'
import { createDirectorStageId } from './director-stage-editing'

/** How the user had set the stage before an agent did. It stays until the user edits the stage, so that undo finds it later, too. */
export interface ReplaceableStage {
  replacedStage?: { id: string; data: JsonRecord }
}

/** What an agent's edit adds to a stage. Of several in a row the user's own is kept. */
export function keepReplacedStage(before: ReplaceableStage & JsonRecord): ReplaceableStage {
  const { replacedStage, ...data } = before
  if (isRecord(replacedStage)) return { replacedStage }
  const isEmpty = [data.objects, data.cameras].every((list) => toList(list).length === 0)
  return isEmpty ? {} : { replacedStage: { id: createDirectorStageId('stage_content'), data } }
}
