import { CircleAlert, CircleCheck, TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'

export interface Feedback {
  failed?: boolean
  text: string
  /** Such as a provider's own words. */
  detail?: string
}

/** How a card's last action ended. */
export function FeedbackLine({ failed = false, text, detail }: Feedback) {
  const Icon = failed ? CircleAlert : CircleCheck
  return (
    <div role={failed ? 'alert' : 'status'} className="flex gap-2">
      <Icon size={16} className={`mt-0.5 shrink-0 ${failed ? 'text-fg-danger' : 'text-fg-brand'}`} />
      <div className="min-w-0 wrap-anywhere select-text">
        <p>{text}</p>
        {detail && <p className="mt-0.5 text-xs text-fg-muted">{detail}</p>}
      </div>
    </div>
  )
}

/** Something that holds until the user sees to it. */
export function Notice({ children }: { children: ReactNode }) {
  return (
    <p role="note" className="flex gap-2 rounded-md bg-warn-light px-3 py-2 text-fg-warn select-text">
      <TriangleAlert size={16} className="mt-0.5 shrink-0" />
      <span className="min-w-0 wrap-anywhere">{children}</span>
    </p>
  )
}
