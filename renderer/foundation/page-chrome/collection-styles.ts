import { classNames } from '../controls'
import './collection.css'

/** In pixels. Views that compute their own layout and the style sheet agree on these three. */
export const COLLECTION_CARD_WIDTH = 240
export const COLLECTION_CARD_HEIGHT = 208
export const COLLECTION_GAP = 16
/** The cards of a collection of which only the rows in sight are drawn. */
export const COLLECTION_CARDS = {
  minItemWidth: COLLECTION_CARD_WIDTH,
  fixedItemWidth: COLLECTION_CARD_WIDTH,
  itemHeight: COLLECTION_CARD_HEIGHT,
  gap: COLLECTION_GAP,
}

/** As many columns of cards as fit, from the start edge. */
export const collectionGridClassName = 'collection-grid'

export const collectionCardClassName = (selected: boolean) =>
  classNames('collection-item collection-card', selected && 'collection-item-selected')

export const collectionRowClassName = (selected: boolean) =>
  classNames('collection-item collection-row', selected && 'collection-item-selected')

/** The 16:9 box at the top of a card. */
export const collectionMediaClassName = 'collection-media'

/** Grows a little while the pointer is over the card. */
export const collectionMediaZoomClassName = 'collection-media-zoom'

/** A picture that fills the media box. */
export const collectionImageClassName = `size-full object-cover ${collectionMediaZoomClassName}`

/** For placeholders of a card's size. */
export const libraryEntityCardSizeClass = 'collection-card-size'

/** On controls inside a card or row, which lie above the button that the whole item is. */
export const libraryEntityControlClassName = 'library-entity-control'

/** On controls that show while the element marked `data-hover-reveal` around them is hovered or holds the focus, or while `data-visible` is "true". */
export const hoverRevealClassName = 'hover-reveal'

/** Columns of the home library's rows and of the header above them: check box, preview, title, workspace, updated, created, menu. */
export const libraryEntityListColumnTemplate = '1.5rem 5rem minmax(0, 1fr) 5rem 9rem 9rem 2rem'
/** Check box, preview, name with parent, owner, deleted at, menu. */
export const recycleBinListColumnTemplate = '1.5rem 5rem minmax(0, 1fr) 5rem 10rem 2rem'
/** Empty lead cell, preview, text. */
export const starterProjectListColumnTemplate = '1.5rem 5rem minmax(0, 1fr)'
