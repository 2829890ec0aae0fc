export { RemoteAssistantClient } from './remote-assistant-client'
export { remoteAssistantRequests } from './remote-assistant-requests'
