import { Check, ChevronDown, ChevronUp } from 'lucide-react'
import { Select as Primitive } from 'radix-ui'
import { type ComponentProps, createContext, type Ref, type RefObject, useContext, useMemo } from 'react'
import { useFloatingSurfaceBoundaryRef } from '../overlays/floating-surface-boundary'
import { leaveMovedFocus } from '../overlays/leave-moved-focus'
import { mergeRefs } from '../overlays/merge-refs'
import '../overlays/surface.css'
import '../overlays/menu.css'
import { usePortalContentLayerStyle } from '../overlays/portal-layer'
import { useSwitchableOverlay } from '../overlays/use-switchable-overlay'
import { classNames } from './class-names'
import { useFieldControl } from './field'
import { type FieldTone, resolveFieldTone } from './field-rules'
import { TEXT_FIELD_TONES, TEXT_FIELD_VARIANTS } from './text-field-look'
import './select.css'

const VARIANTS = { ...TEXT_FIELD_VARIANTS, plain: `${TEXT_FIELD_VARIANTS.plain} select-trigger-plain` }
const SIZES = { sm: 'text-field-sm', md: 'text-field-md', lg: 'text-field-lg' }

export interface SelectTriggerLook {
  variant?: keyof typeof VARIANTS | undefined
  size?: keyof typeof SIZES | undefined
  tone?: FieldTone | undefined
  className?: string | undefined
}

export function selectTriggerVariants({ variant = 'default', size = 'md', tone = 'default', className }: SelectTriggerLook = {}): string {
  return classNames('select-trigger', VARIANTS[variant], SIZES[size], TEXT_FIELD_TONES[tone], className)
}

interface SelectContextValue {
  error: boolean
  position: 'popper' | 'item-aligned'
  size: keyof typeof SIZES
  variant: keyof typeof VARIANTS
  triggerRef: RefObject<HTMLElement | null>
  contentRef: RefObject<HTMLElement | null>
  preventCloseAutoFocusRef: RefObject<boolean>
}

const SelectContext = createContext<SelectContextValue | null>(null)

function useSelect(): SelectContextValue {
  const select = useContext(SelectContext)
  if (!select) throw new Error('Select compound components must be rendered inside <Select>.')
  return select
}

export interface SelectProps extends ComponentProps<typeof Primitive.Root> {
  error?: boolean
  position?: SelectContextValue['position']
  size?: SelectContextValue['size']
  variant?: SelectContextValue['variant']
}

export function Select({
  open,
  defaultOpen = false,
  onOpenChange,
  error = false,
  position = 'popper',
  size = 'md',
  variant = 'default',
  ...props
}: SelectProps) {
  const overlay = useSwitchableOverlay({ group: 'select', open, defaultOpen, onOpenChange })
  const { triggerRef, contentRef, preventCloseAutoFocusRef } = overlay
  const select = useMemo(
    () => ({ error, position, size, variant, triggerRef, contentRef, preventCloseAutoFocusRef }),
    [error, position, size, variant, triggerRef, contentRef, preventCloseAutoFocusRef],
  )
  return (
    <SelectContext value={select}>
      <Primitive.Root {...props} open={overlay.open} onOpenChange={overlay.onOpenChange} />
    </SelectContext>
  )
}

export interface SelectTriggerProps extends ComponentProps<typeof Primitive.Trigger> {
  showChevron?: boolean
}

export function SelectTrigger({ showChevron = true, className, children, ref, style, ...props }: SelectTriggerProps) {
  const { error, size, variant, triggerRef } = useSelect()
  const { invalid, attributes } = useFieldControl({ ...props, error })
  const mergedRef = useMemo(() => mergeRefs<HTMLButtonElement>(ref, triggerRef as Ref<HTMLButtonElement>), [ref, triggerRef])
  return (
    <Primitive.Trigger
      data-slot="select-trigger"
      {...props}
      {...attributes}
      ref={mergedRef}
      style={{ ...style, pointerEvents: 'auto' }}
      className={selectTriggerVariants({ variant, size, tone: resolveFieldTone({ invalid, variant }), className })}
    >
      {children}
      {showChevron && (
        <Primitive.Icon asChild>
          <ChevronDown size={16} className="select-chevron" />
        </Primitive.Icon>
      )}
    </Primitive.Trigger>
  )
}

export function SelectValue({ className, ...props }: ComponentProps<typeof Primitive.Value>) {
  useSelect()
  return (
    <span data-slot="select-value" className={classNames('select-value', className)}>
      <Primitive.Value {...props} />
    </span>
  )
}

export interface SelectContentProps extends ComponentProps<typeof Primitive.Content> {
  container?: HTMLElement | null | undefined
  viewportClassName?: string
}

export function SelectContent({
  container,
  position,
  sideOffset = 4,
  viewportClassName,
  onCloseAutoFocus,
  style,
  className,
  children,
  ref,
  ...props
}: SelectContentProps) {
  const select = useSelect()
  const layerStyle = usePortalContentLayerStyle()
  const boundaryRef = useFloatingSurfaceBoundaryRef(ref, 'portal')
  const mergedRef = useMemo(
    () => mergeRefs<HTMLDivElement>(boundaryRef, select.contentRef as Ref<HTMLDivElement>),
    [boundaryRef, select.contentRef],
  )
  return (
    <Primitive.Portal container={container}>
      <Primitive.Content
        data-slot="select-content"
        {...props}
        ref={mergedRef}
        position={position ?? select.position}
        sideOffset={sideOffset}
        className={classNames('menu-surface select-content', className)}
        style={{
          ...style,
          minWidth: 'max(160px, var(--radix-select-trigger-width, var(--radix-popper-anchor-width, 0px)))',
          ...layerStyle,
        }}
        onCloseAutoFocus={(event) => {
          onCloseAutoFocus?.(event)
          if (select.preventCloseAutoFocusRef.current) event.preventDefault()
          leaveMovedFocus(event)
        }}
      >
        <SelectScrollUpButton />
        <Primitive.Viewport data-slot="select-viewport" className={classNames('select-viewport', viewportClassName)}>
          {children}
        </Primitive.Viewport>
        <SelectScrollDownButton />
      </Primitive.Content>
    </Primitive.Portal>
  )
}

export function SelectItem({ className, children, ...props }: ComponentProps<typeof Primitive.Item>) {
  useSelect()
  return (
    <Primitive.Item data-slot="select-item" {...props} className={classNames('menu-item menu-item-look select-item', className)}>
      <Primitive.ItemText>{children}</Primitive.ItemText>
      <Primitive.ItemIndicator asChild>
        <Check size={16} className="menu-end" />
      </Primitive.ItemIndicator>
    </Primitive.Item>
  )
}

export function SelectGroup(props: ComponentProps<typeof Primitive.Group>) {
  useSelect()
  return <Primitive.Group data-slot="select-group" {...props} />
}

export function SelectLabel({ className, ...props }: ComponentProps<typeof Primitive.Label>) {
  useSelect()
  return <Primitive.Label data-slot="select-label" {...props} className={classNames('menu-label', className)} />
}

export function SelectSeparator({ className, ...props }: ComponentProps<typeof Primitive.Separator>) {
  useSelect()
  return <Primitive.Separator data-slot="select-separator" {...props} className={classNames('menu-separator', className)} />
}

export function SelectScrollUpButton({ className, ...props }: ComponentProps<typeof Primitive.ScrollUpButton>) {
  useSelect()
  return (
    <Primitive.ScrollUpButton data-slot="select-scroll-up-button" {...props} className={classNames('select-scroll', className)}>
      <ChevronUp size={16} />
    </Primitive.ScrollUpButton>
  )
}

export function SelectScrollDownButton({ className, ...props }: ComponentProps<typeof Primitive.ScrollDownButton>) {
  useSelect()
  return (
    <Primitive.ScrollDownButton data-slot="select-scroll-down-button" {...props} className={classNames('select-scroll', className)}>
      <ChevronDown size={16} />
    </Primitive.ScrollDownButton>
  )
}
