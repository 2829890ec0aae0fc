import { type Action, type ExternalToast, toast } from 'sonner'
import { isWorkspaceWriteRequired } from '../errors'

export type ToastOptions = ExternalToast
export type ToastId = string | number

/**
 * What is dismissed or answered fades out, and would take along a notice that has the same identity by then. So each time the next
 * one gets an identity of its own.
 */
const timesGone = new Map<ToastId, number>()
const letGo = (id: ToastId) => timesGone.set(id, (timesGone.get(id) ?? 0) + 1)
const shownAs = (id: ToastId): ToastId => (timesGone.has(id) ? `${id} ${timesGone.get(id)}` : id)

const isAction = (action: ToastOptions['action']): action is Action => typeof action === 'object' && action !== null && 'onClick' in action

function withIdentity({ id, action, ...options }: ToastOptions): ToastOptions {
  if (id === undefined) return { ...options, action }
  const answer = isAction(action) && { ...action, onClick: (event: Parameters<Action['onClick']>[0]) => (letGo(id), action.onClick(event)) }
  return { ...options, id: shownAs(id), action: answer || action }
}

type Kind = 'success' | 'error' | 'warning' | 'info'

/** The fields are named because a notice that takes another's place keeps what it doesn't replace, such as a button. */
function show(kind: Kind, message: string, options: ToastOptions = {}): ToastId {
  const shown = toast[kind](message, {
    description: undefined,
    cancel: undefined,
    ...withIdentity(options),
    duration: options.duration ?? 3000,
  })
  return options.id ?? shown
}

/** Short notices at the top of the window. Their texts are already in the user's language. */
export const appToast = {
  success: (message: string, options?: ToastOptions): ToastId => show('success', message, options),
  error: (message: string, options?: ToastOptions): ToastId => show('error', message, options),
  warning: (message: string, options?: ToastOptions): ToastId => show('warning', message, options),
  info: (message: string, options?: ToastOptions): ToastId => show('info', message, options),

  /** For every failure caught from a request: a write that the workspace folder refused is already told by the folder's own notice. */
  errorFrom: (cause: unknown, message: string, options?: ToastOptions): ToastId | undefined =>
    isWorkspaceWriteRequired(cause) ? undefined : appToast.error(message, options),

  /** Stays until it is dismissed. Given the id of one that is shown, it changes that one's text. */
  loading: (message: string, id?: ToastId): ToastId => toast.loading(message, id === undefined ? {} : { id }),
  dismiss(id: ToastId): void {
    toast.dismiss(shownAs(id))
    letGo(id)
  },
}
