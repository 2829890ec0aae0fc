export { isGivenFile } from './file-paths'
export { answer, type Handlers, type RequestHandler, type Sender } from './request-handler'
export { ScriptBridge } from './script-bridge'
export { PAGE_SCRIPT_FAILED } from './page-script-text'
