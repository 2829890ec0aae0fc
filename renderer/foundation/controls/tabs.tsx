import { Tabs as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { classNames } from './class-names'
import './tabs.css'

export const Tabs = Primitive.Root

export function TabsList({ className, onFocus, ...props }: ComponentProps<typeof Primitive.List>) {
  return (
    <Primitive.List
      {...props}
      className={classNames('tabs-list', className)}
      onFocus={(event) => {
        onFocus?.(event)
        // After a tab was pressed, the next Tab key would leave the focus on the list, where nobody sees it.
        const { target, currentTarget } = event
        if (target === currentTarget) currentTarget.querySelector<HTMLElement>('[role="tab"][aria-selected="true"]')?.focus()
      }}
    />
  )
}

export function TabsTrigger({ className, ...props }: ComponentProps<typeof Primitive.Trigger>) {
  return <Primitive.Trigger data-slot="tabs-trigger" {...props} className={classNames('tabs-trigger', className)} />
}

export const TabsContent = Primitive.Content
