/*
 * Draws the controls for creating an item, as a card or as a row, the notice for an empty list,
 * and the grey shapes shown in place of items. None of them keeps state: label, progress and the
 * press handler come from the caller, and the shapes take no props at all.
 */
import { Plus } from 'lucide-react'
import { Button, Skeleton, ViewfinderCorners } from '../../foundation/controls'
import { CollectionCreateCard, type IconComponent, libraryEntityCardSizeClass } from '../../foundation/page-chrome'

interface HomeCreateProps {
  label: string
  loading?: boolean
  onClick: () => void
}

export function HomeCreateCard({ label, loading = false, onClick }: HomeCreateProps) {
  return <CollectionCreateCard shape="media" label={label} loading={loading} onClick={onClick} />
}

/**
 * The empty span comes first for the layout alone; without it the button would move to the front
 * of the row.
 */
export function HomeCreateRow({ label, loading = false, onClick }: HomeCreateProps) {
  return (
    <div className="home-create-row">
      <span />
      <Button
        type="button"
        variant="ghost"
        iconLeft={<Plus size={16} />}
        loading={loading}
        onClick={onClick}
        className="home-create-row-button"
      >
        {label}
      </Button>
    </div>
  )
}

/**
 * Includes the props for creating, because the notice has a create button of its own, with a label
 * apart from the title.
 */
interface HomeEmptyStateProps extends HomeCreateProps {
  /**
   * A component, not a drawn element. It is renamed to Icon on use, since JSX takes a lower-case
   * tag for an HTML element.
   */
  icon: IconComponent
  title: string
  description: string
}

/** Takes the place of a list without rows. */
export function HomeEmptyState({ icon: Icon, title, description, label, loading = false, onClick }: HomeEmptyStateProps) {
  return (
    <div className="home-empty">
      <ViewfinderCorners className="inset-0" />
      <Icon size={24} className="text-fg-muted" />
      <h3 className="mt-1 text-lg font-semibold tracking-title">{title}</h3>
      <p className="mb-3 text-fg-secondary">{description}</p>
      <Button type="button" variant="secondary" iconLeft={<Plus size={16} />} loading={loading} onClick={onClick}>
        {label}
      </Button>
    </div>
  )
}

/**
 * Takes its size from the shared card class, so it follows a change made there. Screen readers
 * skip it because of aria-hidden.
 */
export function HomeSkeletonCard() {
  return (
    <div aria-hidden className={libraryEntityCardSizeClass}>
      <Skeleton className="aspect-video rounded-lg" />
      <Skeleton className="mt-3 ml-2.5 h-3 w-24" />
      <Skeleton className="mt-2.5 ml-2.5 h-2 w-16" />
    </div>
  )
}

export function HomeSkeletonRow() {
  return (
    <div aria-hidden className="home-skeleton-row">
      <span />
      <Skeleton className="h-12 w-20 rounded-md" />
      <div className="grid gap-2">
        <Skeleton className="h-2.5 w-32" />
        <Skeleton className="h-2 w-48" />
      </div>
    </div>
  )
}
