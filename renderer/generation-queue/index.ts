export { cancelScriptBatchById, type ScriptBatchKind, scriptBatchSlot } from './control/script-batch-stop'
export { generationTaskActions } from './control/task-actions'
export { isStoppedImageComing } from './queue-state'
