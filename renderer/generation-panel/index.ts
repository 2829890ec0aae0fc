export { NodeBottomPanel } from './node-bottom-panel'
