export { CapabilityGenerationError } from './capability-generation-error'
export type { CapabilityService } from './capability-service'
export { ensureCloudAuthentication } from './cloud-sign-in'
export { waitForFaceOfPerson } from './face-of-person'
