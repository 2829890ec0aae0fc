import { Slot } from 'radix-ui'
import { type ComponentProps, type ReactNode, useLayoutEffect, useRef } from 'react'
import './base.css'
import './button.css'
import { classNames } from './class-names'
import { Spinner } from './spinner'

const VARIANTS = {
  default: 'btn btn-default',
  secondary: 'btn btn-secondary',
  outline: 'btn btn-outline',
  ghost: 'btn btn-ghost',
  ghostSecondary: 'btn btn-ghost btn-ghost-secondary',
  plain: 'btn btn-plain',
  /** No look of its own: the caller supplies it all. */
  none: 'btn-none',
  /** For buttons over pictures and videos. */
  overlay: 'btn btn-overlay',
  danger: 'btn btn-danger',
  link: 'btn btn-link',
}

const SIZES = {
  sm: 'btn-sm',
  md: 'btn-md',
  lg: 'btn-lg',
  xl: 'btn-xl',
  icon: 'btn-md btn-icon',
  iconSm: 'btn-sm btn-icon',
  iconLg: 'btn-lg btn-icon',
}

export interface ButtonLook {
  variant?: keyof typeof VARIANTS | undefined
  size?: keyof typeof SIZES | undefined
  round?: boolean | undefined
  className?: string | undefined
}

export function buttonVariants({ variant = 'default', size = 'md', round = false, className }: ButtonLook = {}): string {
  return classNames(VARIANTS[variant], variant !== 'none' && SIZES[size], round && 'btn-round', className)
}

export interface ButtonProps extends ComponentProps<'button'>, Omit<ButtonLook, 'className'> {
  /** Lends the look and behaviour to the single child element, such as a link. */
  asChild?: boolean
  /** Shows a spinner in place of the left icon; the button can't be pressed meanwhile. */
  loading?: boolean
  iconLeft?: ReactNode
  iconRight?: ReactNode
}

export function Button({
  variant,
  size,
  round,
  asChild = false,
  loading = false,
  disabled = false,
  iconLeft,
  iconRight,
  className,
  children,
  ...props
}: ButtonProps) {
  const Element = asChild ? Slot.Root : 'button'
  return (
    <Element
      data-slot="button"
      data-loading={loading || undefined}
      className={buttonVariants({ variant, size, round, className })}
      {...props}
      {...((disabled || loading) && { disabled: true })}
    >
      {loading ? <BusySpinner /> : iconLeft}
      {asChild ? <Slot.Slottable>{children}</Slot.Slottable> : children}
      {iconRight}
    </Element>
  )
}

/** The browser takes the focus from a button that can't be pressed. It comes back when the work is done. */
function BusySpinner() {
  const spinner = useRef<SVGSVGElement>(null)
  useLayoutEffect(() => {
    const button = spinner.current?.closest('button')
    if (!button || document.activeElement !== button) return
    return () =>
      queueMicrotask(() => {
        if (document.activeElement === document.body) button.focus({ preventScroll: true })
      })
  }, [])
  return <Spinner ref={spinner} />
}
