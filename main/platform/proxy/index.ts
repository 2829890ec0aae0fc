export { type MediaDownloadSessions, NetworkProxy } from './network-proxy'
export { proxyRequests } from './proxy-requests'
