import { LoaderCircle, type LucideProps } from 'lucide-react'
import { classNames } from './class-names'

export function Spinner({ className, size = 16, ...props }: LucideProps) {
  return <LoaderCircle data-slot="spinner" size={size} className={classNames('spinner', className)} {...props} />
}
