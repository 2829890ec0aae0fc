/**
 * The one way by which anything but its user changes the work on a canvas: another device, the workspace folder, a package or an agent. It
 * merges as finely as the text allows, keeps what it replaces for undo, and lets the open canvas say so. What users replace themselves goes to
 * the recycle bin.
 */
export { includeSourcesOfClips, withoutRecutClips } from './film-cuts'
export { isWorkLost, listNewTexts, readScriptTexts } from './lost-work'
export {
  findAgentWork,
  findReplacedWork,
  forgetReplacedWork,
  isSameWork,
  NO_REPLACED_WORK,
  type Outsider,
  recordReplacedWork,
  restoreReplacedWork,
  returnToSeenWork,
  signDecisions,
  withoutReplacedWork,
} from './node-work'
export {
  isOwnPromptLost,
  isOwnWorkBack,
  isStoryboardOf,
  type OwnReplacedWork,
  returnOwnWork,
  takeDisplacedWork,
  takeOwnWork,
} from './own-work'
export { returnWork } from './return-work'
export { keepUnseenPrompt, listOverwrittenWork, type OverwrittenWork } from './unseen-work'
export { listNodes, mapNodeData, replaceCanvasWork, settleMergedWork, withTextOfBoth } from './outside-work'
