import { readFile } from 'node:fs/promises'
import { extname } from 'node:path'
import type { AuthState, VerifiedCode } from '#bridge/auth'
import type { OpenDialog } from '../platform/dialogs'
import { parsePhoneCodeChallenge } from './account-answers'
import type { AuthSessionService } from './auth-session-service'
import { codeFields } from './sign-in'

const ME = '/v1/users/me'
const AVATAR_TYPES = new Map([
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['png', 'image/png'],
  ['webp', 'image/webp'],
])

export const AVATAR_DIALOG: OpenDialog = {
  pick: 'file',
  filters: [{ name: { en: 'Avatar image', zh: '头像图片', ja: 'プロフィール画像' }, extensions: [...AVATAR_TYPES.keys()] }],
}

/** What the signed-in user can change about their account. */
export class Profile {
  readonly #session: AuthSessionService

  constructor(session: AuthSessionService) {
    this.#session = session
  }

  updateProfile(displayName: string | null): Promise<AuthState> {
    return this.#change('PATCH', ME, { display_name: displayName?.trim() || null })
  }

  requestEmailBindingCode(email: string) {
    return this.#requestCode('email', { email: email.trim() })
  }

  bindEmail(input: { email: string } & VerifiedCode): Promise<AuthState> {
    return this.#change('POST', `${ME}/email`, { email: input.email.trim(), ...codeFields(input) })
  }

  requestPhoneBindingCode(phoneNumber: string) {
    return this.#requestCode('phone', { phone_number: phoneNumber.trim() })
  }

  bindPhone(input: { phoneNumber: string } & VerifiedCode): Promise<AuthState> {
    return this.#change('POST', `${ME}/phone`, { phone_number: input.phoneNumber.trim(), ...codeFields(input) })
  }

  /** The service chooses where the code goes. */
  requestPasswordResetCode() {
    return this.#requestCode('password')
  }

  async resetPassword(input: VerifiedCode & { newPassword: string }): Promise<void> {
    await this.#session.requestCloudApi('POST', `${ME}/password`, { ...codeFields(input), new_password: input.newPassword })
  }

  async uploadAvatar(path: string): Promise<AuthState> {
    const type = AVATAR_TYPES.get(extname(path).slice(1).toLowerCase())
    if (!type) throw new Error('Avatar image must be JPEG, PNG, or WebP.')
    const form = new FormData()
    form.set('avatar', new Blob([await readFile(path)], { type }), path.split(/[\\/]/).at(-1))
    return this.#change('POST', `${ME}/avatar`, form)
  }

  removeAvatar(): Promise<AuthState> {
    return this.#change('DELETE', `${ME}/avatar`)
  }

  #change(method: string, path: string, body?: object): Promise<AuthState> {
    return this.#session.updateAuthenticatedUser({ method, path, body })
  }

  async #requestCode(subject: string, body?: object) {
    return parsePhoneCodeChallenge(await this.#session.requestCloudApi('POST', `${ME}/${subject}/code`, body))
  }
}
