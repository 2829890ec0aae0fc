import type { AppWindow } from '../platform/windows/app-window'
import type { AuthSessionService } from './auth-session-service'

export type SignInState = { status: 'authenticated'; user: { id: string; username?: string | null } } | { status: string; user?: undefined }

type AccountChannel =
  'isCloudConfigured' | 'getCredential' | 'invalidateCredential' | 'requestCloudApi' | 'downloadCloudAsset' | 'subscribe'

export interface CloudAccount extends Pick<AuthSessionService, AccountChannel> {
  /** Restores the stored sign-in. */
  bootstrap(): Promise<SignInState>
  getState(): SignInState
  /** Answers the interface from now on. A request that changes who is signed in waits for `onChange` before it answers. */
  answerRequests(onChange: (state: SignInState) => Promise<void>): void
  /** Has the window open its sign-in dialog; nothing happens once it is closed. */
  requestSignIn(window: AppWindow, reason: string): void
  /** Settles at once when somebody is signed in. Fails when the user cancels the sign-in, and after ten minutes. */
  waitForAuthentication(): Promise<void>
  /** Tells every window. */
  announceState(state: SignInState): void
}
