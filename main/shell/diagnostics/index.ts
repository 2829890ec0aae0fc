export { DiagnosticLogService, type DiagnosticsAccount } from './diagnostic-log-service'
export { diagnosticsRequests } from './diagnostics-requests'
