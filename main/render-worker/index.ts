export { RenderWorker } from './render-worker'
