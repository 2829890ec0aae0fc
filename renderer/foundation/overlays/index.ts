import './hear-every-press'
export {
  ActionMenu,
  ActionMenuContent,
  type ActionMenuContentProps,
  ActionMenuItem,
  type ActionMenuItemProps,
  type ActionMenuProps,
  ActionMenuTrigger,
} from './action-menu'
export {
  AlertDialog,
  AlertDialogAction,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
  AlertDialogTrigger,
} from './alert-dialog'
export {
  ContextMenu,
  ContextMenuButtonItem,
  ContextMenuCheckboxItem,
  ContextMenuContent,
  ContextMenuGroup,
  ContextMenuItem,
  ContextMenuLabel,
  ContextMenuRadioGroup,
  ContextMenuRadioItem,
  ContextMenuSeparator,
  ContextMenuShortcut,
  ContextMenuSub,
  ContextMenuSubContent,
  ContextMenuSubTrigger,
  ContextMenuTrigger,
} from './context-menu'
export {
  Dialog,
  DialogClose,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  DialogTrigger,
  FullscreenDialogContent,
} from './dialog'
export {
  Drawer,
  DrawerBody,
  DrawerClose,
  DrawerContent,
  type DrawerContentProps,
  DrawerDescription,
  DrawerFooter,
  DrawerHeader,
  DrawerOverlay,
  DrawerPortal,
  DrawerTitle,
} from './drawer'
export {
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  type DropdownMenuContentProps,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
} from './dropdown-menu'
export {
  FloatingPanel,
  FloatingPanelAnchor,
  FloatingPanelContent,
  type FloatingPanelProps,
  FloatingPanelTrigger,
} from './floating-panel'
export {
  FloatingSurfaceBoundaryProvider,
  useFloatingSurfaceBoundary,
  useFloatingSurfaceBoundaryRef,
} from './floating-surface-boundary'
export { isImageFullscreenOverlayOpen } from './image-fullscreen'
export type { ModalContentProps } from './modal-content'
export {
  Popover,
  PopoverAnchor,
  PopoverClose,
  PopoverContent,
  type PopoverContentProps,
  type PopoverProps,
  PopoverTrigger,
  popoverContentVariants,
} from './popover'
export { useModalPortalLayerStyles, usePortalContentLayerStyle } from './portal-layer'
export {
  Tooltip,
  TooltipContent,
  type TooltipContentProps,
  TooltipProvider,
  TooltipTrigger,
  WithTooltip,
  type WithTooltipProps,
} from './tooltip'
export { useSwitchableOverlay } from './use-switchable-overlay'
export { useIsWindowCovered, WindowCover } from './window-cover'
