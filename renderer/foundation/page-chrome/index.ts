export { AppPage, AppPageHeader, type AppPageHeaderProps, type AppPageProps } from './app-page'
export { AppPageBackButton, type AppPageBackButtonProps } from './app-page-back-button'
export { CollectionCreateCard, type CollectionCreateCardProps } from './collection-create-card'
export { CollectionSelectionCheckbox, type CollectionSelectionCheckboxProps } from './collection-selection-checkbox'
export {
  COLLECTION_CARD_HEIGHT,
  COLLECTION_CARD_WIDTH,
  COLLECTION_CARDS,
  COLLECTION_GAP,
  collectionCardClassName,
  collectionGridClassName,
  collectionImageClassName,
  collectionMediaClassName,
  collectionMediaZoomClassName,
  collectionRowClassName,
  hoverRevealClassName,
  libraryEntityCardSizeClass,
  libraryEntityControlClassName,
  libraryEntityListColumnTemplate,
  recycleBinListColumnTemplate,
  starterProjectListColumnTemplate,
} from './collection-styles'
export { CutText } from './cut-text'
export { EditableWorkspaceTitle, type EditableWorkspaceTitleProps } from './editable-workspace-title'
export {
  type EntityAction,
  EntityContextMenu,
  type EntityContextMenuProps,
  EntityMenuItems,
  type EntityMenuItemsProps,
  EntityMoreMenu,
  type EntityMoreMenuProps,
} from './entity-menus'
export { FullscreenImageOverlay, type FullscreenImageOverlayProps } from './fullscreen-image-overlay'
export type { IconComponent } from './icon-component'
export { ImageFullScreen, type ImageFullScreenProps } from './image-full-screen'
export { InspectorDrawer, type InspectorDrawerProps } from './inspector-drawer'
export { LibraryEntityCard, type LibraryEntityCardProps, LibraryEntityRow, type LibraryEntityRowProps } from './library-entity'
export { WorkspaceBreadcrumb, type WorkspaceBreadcrumbProps } from './workspace-breadcrumb'
export {
  WorkspaceHeaderBar,
  type WorkspaceHeaderBarProps,
  WorkspaceHeaderIdentity,
  type WorkspaceHeaderIdentityProps,
} from './workspace-header'
