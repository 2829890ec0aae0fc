import type { AccountUser } from '#bridge/auth'
import { CircleUserRound } from 'lucide-react'

export interface AccountAvatarProps {
  user: Pick<AccountUser, 'avatarUrl' | 'displayName' | 'username' | 'email'>
  size?: number
}

/** The user's picture, or else the first letter of what they are called. */
export function AccountAvatar({ user, size = 32 }: AccountAvatarProps) {
  if (user.avatarUrl) {
    return <img src={user.avatarUrl} alt="" style={{ width: size, height: size }} draggable={false} className="rounded-full object-cover" />
  }
  const letter = avatarLetter(user)
  if (!letter) return <CircleUserRound size={size * 0.625} />
  return (
    <span
      aria-hidden
      className="grid place-items-center rounded-full bg-brand-light font-semibold text-fg-brand"
      style={{ width: size, height: size, fontSize: size * 0.44 }}
    >
      {letter}
    </span>
  )
}

export function avatarLetter({ displayName, username, email }: Omit<AccountAvatarProps['user'], 'avatarUrl'>): string | undefined {
  const [letter] = (displayName || username || email || '').trim()
  return letter?.toUpperCase()
}
