// Components are tested as they look in the program.
import { toast } from 'sonner'
import '../page.css'
import '../all-texts'

/** On a busy machine a notice would be gone before a test has read or answered it. */
const NOTICE_MS = 30_000
for (const kind of ['success', 'error', 'warning', 'info'] as const) {
  const show = toast[kind]
  toast[kind] = (message, options) => show(message, { ...options, duration: Math.max(options?.duration ?? 0, NOTICE_MS) })
}
