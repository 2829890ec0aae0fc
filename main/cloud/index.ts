export { CloudApiSessions } from './api/cloud-api-sessions'
export { isLoopbackHost, readCloudAddress, readCloudApiProxyMode, readCloudGenerationConfig } from './cloud-config'
