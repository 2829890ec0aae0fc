export { CapabilityGenerationError } from './capability-generation-error'
export type { CapabilityService } from './capability-service'
export { connectCapabilities } from './connect-capabilities'
export type { CloudGeneration } from './workers'
