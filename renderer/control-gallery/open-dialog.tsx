/*
 * Draws an open, non-modal dialog inside its own wrapper instead of at the end of the document
 * body.
 */
import { useState } from 'react'
import { Dialog, DialogContent, type ModalContentProps } from '../foundation/overlays'

/** A dialog that stays open in the page, beside everything else. */
export function OpenDialog(props: ModalContentProps) {
  // Null on the first render. The ref then stores the wrapper, and the second render draws the
  // dialog into it.
  const [container, setContainer] = useState<HTMLElement | null>(null)
  // The caller's props come last, so a `className` passed in replaces the one here.
  return (
    <div ref={setContainer}>
      {container && (
        <Dialog open modal={false}>
          <DialogContent
            portalContainer={container}
            onOpenAutoFocus={(event) => event.preventDefault()}
            className="relative m-0 w-full"
            {...props}
          />
        </Dialog>
      )}
    </div>
  )
}
