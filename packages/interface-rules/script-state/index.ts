export {
  canGenerateScriptNode,
  isScriptAssetWorkflowActive,
  isScriptNodeGenerationActive,
} from '../canvas/is-canvas-node-workflow-active'
export * from './action-states'
export * from './asset-names'
export * from './scene-labels'
export * from './script-assets'
export * from './shot-prompts'
export * from './storyboard-issues'
export * from './storyboard-structure'
export * from './storyboard-validation'
export * from './workflow-steps'
