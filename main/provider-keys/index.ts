export { isMediaTaskId, type MediaTaskReceipt, MediaTaskStore } from './media-task-store'
export { readApiErrorMessage, readErrorMessage, readNumberField, readNumberValue, truncateMessage } from './provider-messages'
