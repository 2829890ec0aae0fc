/*
 * Chooses how a library list is drawn: plainly when all sections share the page, or windowed when
 * one section is shown by itself. Both ways get the same ids and the same render function, which
 * turns an id into its element.
 */
import type { ReactNode, RefObject } from 'react'
import type { MarqueeItemRect } from '../../foundation/selection'
import { HomeCollection, WindowedHomeCollection } from './home-collection'
import type { HomeItemSettings } from './home-items'
import type { ProjectHomeProps } from './project-home'

/** What both lists of the library are drawn with. */
export interface HomeListProps {
  columns: number
  settings: HomeItemSettings
  /** The controls that choose how the items are shown. */
  display: ReactNode
  /** Scrolls. */
  surface: HTMLElement | null
  itemRects: RefObject<(() => readonly MarqueeItemRect[]) | null>
}

export function HomeList({
  section,
  settings: { viewMode },
  surface,
  itemRects,
  ...collection
}: HomeListProps & Pick<ProjectHomeProps, 'section'> & { ids: readonly string[]; render: (id: string) => ReactNode }) {
  // Callers spread all their props into this component, so the rest holds more than its type says.
  // Picking these by name keeps the others from reaching the collection.
  const { columns, ids, render } = collection
  const shown = { viewMode, columns, ids, render }
  if (section === 'all') return <HomeCollection {...shown} />
  return <WindowedHomeCollection {...shown} scrollElement={surface} itemRects={itemRects} />
}
