import type { ComponentProps } from 'react'
import { classNames } from './class-names'
import './table.css'

export function Table({ className, ...props }: ComponentProps<'table'>) {
  return (
    <div data-slot="table-container" className="relative w-full overflow-x-auto">
      <table data-slot="table" {...props} className={classNames('w-full caption-bottom border-collapse text-sm', className)} />
    </div>
  )
}

export const TableHeader = (props: ComponentProps<'thead'>) => <thead {...props} />

export const TableBody = (props: ComponentProps<'tbody'>) => <tbody {...props} />

export function TableRow({ className, ...props }: ComponentProps<'tr'>) {
  return <tr {...props} className={classNames('table-row-line', className)} />
}

export function TableHead({ className, ...props }: ComponentProps<'th'>) {
  return <th data-slot="table-head" {...props} className={classNames('table-head', className)} />
}

export function TableCell({ className, ...props }: ComponentProps<'td'>) {
  return <td {...props} className={classNames('table-cell-text', className)} />
}
