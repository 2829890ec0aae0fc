import { type ExternalToast, toast } from 'sonner'
import { isWorkspaceWriteRequired } from '../errors'

export type ToastOptions = ExternalToast
export type ToastId = string | number

/** The fields are named because a notice that takes another's place keeps what it doesn't replace, such as a button. */
const withDefaults = (options?: ToastOptions): ToastOptions => ({
  action: undefined,
  description: undefined,
  ...options,
  duration: options?.duration ?? 3000,
})

/** Short notices at the top of the window. Their texts are already in the user's language. */
export const appToast = {
  success: (message: string, options?: ToastOptions): ToastId => toast.success(message, withDefaults(options)),
  error: (message: string, options?: ToastOptions): ToastId => toast.error(message, withDefaults(options)),
  warning: (message: string, options?: ToastOptions): ToastId => toast.warning(message, withDefaults(options)),
  info: (message: string, options?: ToastOptions): ToastId => toast.info(message, withDefaults(options)),

  /** For every failure caught from a request: a write that the workspace folder refused is already told by the folder's own notice. */
  errorFrom: (cause: unknown, message: string, options?: ToastOptions): ToastId | undefined =>
    isWorkspaceWriteRequired(cause) ? undefined : appToast.error(message, options),

  /** Stays until it is dismissed. */
  loading: (message: string): ToastId => toast.loading(message),
  dismiss: (id: ToastId): void => void toast.dismiss(id),
}
