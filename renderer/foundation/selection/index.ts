export {
  type CollectionClick,
  type CollectionClickSelection,
  equalCollectionSelection,
  getCollectionClickSelection,
  getCollectionContextSelection,
  getCollectionItemClickSelection,
  getMarqueeSelection,
  type MarqueeItemRect,
  type MarqueeRect,
  type SelectionModifiers,
} from './collection-selection'
export { ownsShortcut } from './collection-surfaces'
export { MarqueeSelectionSurface, type MarqueeSelectionSurfaceProps } from './marquee-selection-surface'
