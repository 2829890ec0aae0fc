/*
 * Raises one notice of each tone when mounted and shows them expanded at a fixed place in the
 * page.
 */
import { useEffect } from 'react'
import { appToast, Toaster } from '../foundation/toasts'

/**
 * An infinite duration means that no timer removes the notices.
 */
const stay = { duration: Number.POSITIVE_INFINITY }

/** Notices that stay, in the page instead of at the top of the window. */
export function OpenToasts() {
  // Runs after the `Toaster` below has mounted. Strict mode runs it twice in development; the
  // fixed ids make both runs name the same notices.
  useEffect(() => {
    appToast.error('The picture could not be saved', {
      ...stay,
      id: 'error',
      description: 'The workspace folder is full. Free some space, then retry.',
      action: { label: 'Retry', onClick: (event) => event.preventDefault() },
    })
    appToast.warning('That name is taken', { ...stay, id: 'warning', description: 'Choose another name for this World.' })
    appToast.success('Film exported', {
      ...stay,
      id: 'success',
      description: 'Rainy Night 雨夜.mp4 · 3 min 12 s',
      action: { label: 'Show file', onClick: (event) => event.preventDefault() },
    })
  }, [])
  return <Toaster expand gap={10} style={{ position: 'absolute', top: 29, left: 0, transform: 'none', zIndex: 0 }} />
}
