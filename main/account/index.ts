export { AuthRequestError } from './auth-request-error'
export { AuthSessionService, type CloudCredential } from './auth-session-service'
export { DesktopAccount } from './desktop-account'
export { FileForm } from './file-form'
