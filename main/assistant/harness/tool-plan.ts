import type { JsonRecord } from '#schema/record-reading'
import type { AssistantRun } from '#schema/records/assistant-conversation'
import type { AssistantOperation } from '#schema/records/assistant-journal'
import type { ToolResult } from '../engine-contract'

export interface ToolPlan {
  tool: string
  args: JsonRecord
  /** The call and its generations belong to this run, also when the conversation has gone on to another. */
  run: AssistantRun
  /** Absent for a call that only reads. */
  operation?: AssistantOperation
  /** What to answer instead of calling the tool. */
  replay?: ToolResult
}

export type OperationPlan = ToolPlan & { operation: AssistantOperation }
