import { useState } from 'react'

interface ModalRootOpenProps {
  open?: boolean | undefined
  defaultOpen?: boolean | undefined
  onOpenChange?: ((open: boolean) => void) | undefined
}

/** Follows whether a modal is open, also when the modal keeps that state itself. */
export function useModalRootOpenState({ open, defaultOpen = false, onOpenChange }: ModalRootOpenProps) {
  const [ownOpen, setOwnOpen] = useState(defaultOpen)
  return {
    resolvedOpen: open ?? ownOpen,
    handleOpenChange: (next: boolean) => {
      if (open === undefined) setOwnOpen(next)
      onOpenChange?.(next)
    },
  }
}
