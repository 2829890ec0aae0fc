import { ImageUp } from 'lucide-react'
import type { MouseEventHandler } from 'react'
import { Button } from './button'

export interface ReferenceUploadButtonProps {
  label: string
  loading?: boolean
  disabled?: boolean
  displaySize?: 'compact' | 'card'
  /** Opens the file chooser. */
  onClick: MouseEventHandler<HTMLButtonElement>
}

const SIZES = { compact: 'size-10', card: 'size-12 rounded-lg' }

export function ReferenceUploadButton({
  label,
  loading = false,
  disabled = false,
  displaySize = 'compact',
  onClick,
}: ReferenceUploadButtonProps) {
  return (
    <Button
      type="button"
      variant="outline"
      size="icon"
      aria-label={label}
      loading={loading}
      disabled={disabled}
      onClick={onClick}
      className={`reference-upload-button ${SIZES[displaySize]}`}
    >
      {!loading && <ImageUp size={displaySize === 'card' ? 20 : 16} />}
    </Button>
  )
}
