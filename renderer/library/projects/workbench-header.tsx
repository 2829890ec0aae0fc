/*
 * Lays out three slots in a bar and publishes the bar's lower edge plus a gap as a CSS property on
 * the parent element. A layout effect measures before the first paint, a ResizeObserver measures
 * again when the size changes, and the cleanup removes the property.
 */
import { type ReactNode, useLayoutEffect, useRef } from 'react'
import './workbench-header.css'

const INSET_PROPERTY = '--workbench-header-inset'
const SPACE_BELOW_PX = 16

export interface WorkbenchHeaderProps {
  title: ReactNode
  viewSwitcher: ReactNode
  actions: ReactNode
}

/** The bar over a project's canvas. It tells the views around it how much room it takes at their top. */
export function WorkbenchHeader({ title, viewSwitcher, actions }: WorkbenchHeaderProps) {
  const bar = useRef<HTMLElement>(null)
  useLayoutEffect(() => {
    const header = bar.current
    const workbench = header?.parentElement
    if (!header || !workbench) return
    // `offsetTop` counts from the nearest positioned ancestor, so the parent has to be positioned.
    // A bar 8px down and 48px high gives 8 + 48 + 16 = 72px.
    const tell = () => workbench.style.setProperty(INSET_PROPERTY, `${header.offsetTop + header.offsetHeight + SPACE_BELOW_PX}px`)
    tell()
    const sizes = new ResizeObserver(tell)
    sizes.observe(header)
    return () => {
      sizes.disconnect()
      workbench.style.removeProperty(INSET_PROPERTY)
    }
  }, [])
  return (
    <header ref={bar} className="workbench-header">
      <div className="justify-self-start">{title}</div>
      <div onPointerDown={(event) => event.stopPropagation()}>{viewSwitcher}</div>
      <div className="justify-self-end">{actions}</div>
    </header>
  )
}
