/*
 * Offers dialogs, drawers, panels and menus that are opened by hand, so that their focus, closing
 * and stacking can be tried. Each surface keeps its own open state, which is why there is hardly
 * any state here. Small parts are reused to build the nested cases: the voice select sits inside
 * panels, a dialog and a drawer, and the confirmation opens both alone and from within a dialog.
 * Nothing entered or confirmed is saved.
 */
import { useState } from 'react'
import {
  Button,
  Field,
  Input,
  LabeledToolbarButton,
  ReferenceUploadButton,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
  Table,
  TableBody,
  TableCell,
  TableHead,
  TableHeader,
  TableRow,
} from '../foundation/controls'
import {
  ActionMenu,
  ActionMenuContent,
  ActionMenuItem,
  ActionMenuTrigger,
  AlertDialog,
  AlertDialogAction,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
  AlertDialogTrigger,
  ContextMenu,
  ContextMenuButtonItem,
  ContextMenuCheckboxItem,
  ContextMenuContent,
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
  Dialog,
  DialogClose,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  DialogTrigger,
  Drawer,
  DrawerBody,
  DrawerContent,
  DrawerHeader,
  DrawerTitle,
  FloatingPanel,
  FloatingPanelContent,
  FloatingPanelTrigger,
  FullscreenDialogContent,
  WithTooltip,
} from '../foundation/overlays'
import { Scissors } from 'lucide-react'
import { Group, Sheet } from './sheet'

/** Surfaces to open by hand, alone and inside each other. */
export function TrySheet() {
  // The panels and menus are generated, one for each way of opening, so their contents stay equal
  // and only `openOn` differs. `as const` keeps the literal types; without it, `openOn` would be
  // any string and would not fit a prop that takes only certain values. The disabled button is
  // there because browsers send it no ordinary pointer events, which makes it a special case for a
  // tooltip. The toolbar and reference buttons are repeated to show their active, card-sized and
  // loading forms next to the plain ones.
  return (
    <Sheet label="To try out" className="grid gap-8">
      <Group title="Dialogs and drawers">
        <div className="flex gap-2.5">
          <TryDialog />
          <TryConfirmation />
          <TryDrawer />
          <TryFullscreen />
        </div>
      </Group>
      <Group title="Panels and menus">
        <div className="flex items-center gap-2.5">
          {(['click', 'hover', 'hover-preview'] as const).map((openOn) => (
            <FloatingPanel key={openOn} openOn={openOn}>
              <FloatingPanelTrigger asChild>
                <Button variant="secondary">Panel, {openOn}</Button>
              </FloatingPanelTrigger>
              <FloatingPanelContent aria-label="Panel" className="grid w-64 gap-3">
                <Field label="Name">
                  <Input />
                </Field>
                <Voice />
              </FloatingPanelContent>
            </FloatingPanel>
          ))}
          {(['click', 'hover'] as const).map((openOn) => (
            <ActionMenu key={openOn} openOn={openOn}>
              <ActionMenuTrigger asChild>
                <Button variant="secondary">Menu, {openOn}</Button>
              </ActionMenuTrigger>
              <ActionMenuContent align="start">
                <ActionMenuItem selected>As character</ActionMenuItem>
                <ActionMenuItem>As scene</ActionMenuItem>
                <ActionMenuItem destructive>Delete</ActionMenuItem>
              </ActionMenuContent>
            </ActionMenu>
          ))}
          <WithTooltip tooltip="Choose a picture first">
            <Button variant="secondary" disabled>
              Tooltip
            </Button>
          </WithTooltip>
          <TryContextMenu />
        </div>
      </Group>
      <Group title="Toolbar and references">
        <div className="flex items-center gap-2.5">
          <LabeledToolbarButton icon={<Scissors />} label="Split" />
          <LabeledToolbarButton icon={<Scissors />} label="Split" active />
          <ReferenceUploadButton label="Add a reference" onClick={() => {}} />
          <ReferenceUploadButton label="Add a reference" displaySize="card" onClick={() => {}} />
          <ReferenceUploadButton label="Add a reference" displaySize="card" loading onClick={() => {}} />
        </div>
      </Group>
      <Group title="Table">
        <Table>
          <TableHeader>
            <TableRow>
              <TableHead>Shot</TableHead>
              <TableHead>Picture</TableHead>
            </TableRow>
          </TableHeader>
          <TableBody>
            <TableRow>
              <TableCell>1</TableCell>
              <TableCell>A harbour at dusk</TableCell>
            </TableRow>
          </TableBody>
        </Table>
      </Group>
    </Sheet>
  )
}

/**
 * A select to be placed inside other surfaces. Its list is a floating surface too, so choosing a
 * value or pressing Escape in it shows whether the surface around it stays open. It is
 * uncontrolled, so each copy starts at `low` and keeps its own choice.
 */
function Voice() {
  return (
    <Field label="Voice">
      <Select defaultValue="low">
        <SelectTrigger>
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          <SelectItem value="low">Low, calm</SelectItem>
          <SelectItem value="bright">Bright, quick</SelectItem>
        </SelectContent>
      </Select>
    </Field>
  )
}

/**
 * The nested case. The footer holds a whole `TryConfirmation`, so its Delete button opens a second
 * dialog above this one, and closing that should lead back here. Cancel closes this dialog through
 * `DialogClose` and needs no handler. Together with the select in `Voice`, two kinds of surface
 * can be opened from inside this one.
 */
function TryDialog() {
  return (
    <Dialog>
      <DialogTrigger asChild>
        <Button variant="secondary">Dialog</Button>
      </DialogTrigger>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>New character</DialogTitle>
          <DialogDescription>Everybody in this World can be cast in every project.</DialogDescription>
        </DialogHeader>
        <Field label="Name">
          <Input />
        </Field>
        <Voice />
        <DialogFooter>
          <DialogClose asChild>
            <Button variant="secondary">Cancel</Button>
          </DialogClose>
          <TryConfirmation />
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

/**
 * Used on the sheet itself and in the footer of `TryDialog`; each use has its own open state.
 * Neither answer has a handler, so both just end the question. The text is the same in both
 * places, so a change here shows up in both.
 */
function TryConfirmation() {
  return (
    <AlertDialog>
      <AlertDialogTrigger asChild>
        <Button variant="danger">Delete</Button>
      </AlertDialogTrigger>
      <AlertDialogContent>
        <AlertDialogHeader>
          <AlertDialogTitle>Delete this character?</AlertDialogTitle>
          <AlertDialogDescription>You can restore it for 30 days.</AlertDialogDescription>
        </AlertDialogHeader>
        <AlertDialogFooter>
          <AlertDialogCancel>Keep character</AlertDialogCancel>
          <AlertDialogAction>Delete character</AlertDialogAction>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  )
}

/**
 * Opened by `DialogTrigger`, so `Drawer` has to provide the same context as `Dialog`.
 * `aria-describedby` is passed as undefined on purpose: this drawer has a title but no description
 * that the attribute could point to. Anyone adding a description has to remove it again.
 */
function TryDrawer() {
  return (
    <Drawer>
      <DialogTrigger asChild>
        <Button variant="secondary">Drawer</Button>
      </DialogTrigger>
      <DrawerContent closeLabel="Close" aria-describedby={undefined}>
        <DrawerHeader>
          <DrawerTitle>Character</DrawerTitle>
        </DrawerHeader>
        <DrawerBody>
          <Voice />
        </DrawerBody>
      </DrawerContent>
    </Drawer>
  )
}

/**
 * A dialog over the full window, with its Back button in the header as the visible way out. Like
 * the drawer, it has no description and therefore clears `aria-describedby`.
 */
function TryFullscreen() {
  return (
    <Dialog>
      <DialogTrigger asChild>
        <Button variant="secondary">Full window</Button>
      </DialogTrigger>
      <FullscreenDialogContent aria-describedby={undefined}>
        <DialogHeader className="p-5">
          <DialogTitle>Storyboard</DialogTitle>
          <DialogClose asChild>
            <Button variant="secondary">Back</Button>
          </DialogClose>
        </DialogHeader>
      </FullscreenDialogContent>
    </Dialog>
  )
}

/**
 * Brings together the kinds of entry a context menu can hold: label, radio, checkbox, sub-menu,
 * shortcut and button entries. `inset` is set on the entries without a mark of their own that
 * should line up with those that have one. `modal={false}` keeps the page outside usable while the
 * menu is open.
 */
function TryContextMenu() {
  // Both choices are kept out here and not in the menu's content, so they are still there when the
  // menu is opened again. Nothing else on the sheet reads them.
  const [grid, setGrid] = useState(true)
  // Has to equal the `value` of one of the radio entries, or none is marked. It starts with Name
  // marked; choosing Date stores `date`, and the mark moves with the next render.
  const [order, setOrder] = useState('name')
  return (
    <ContextMenu modal={false}>
      <ContextMenuTrigger className="rounded-lg border border-dashed border-border-control px-6 py-3 text-fg-secondary">
        Right-click here
      </ContextMenuTrigger>
      <ContextMenuContent>
        <ContextMenuLabel inset>Order</ContextMenuLabel>
        <ContextMenuRadioGroup value={order} onValueChange={setOrder}>
          <ContextMenuRadioItem value="name">Name</ContextMenuRadioItem>
          <ContextMenuRadioItem value="date">Date</ContextMenuRadioItem>
        </ContextMenuRadioGroup>
        <ContextMenuSeparator />
        <ContextMenuCheckboxItem checked={grid} onCheckedChange={setGrid}>
          Grid
        </ContextMenuCheckboxItem>
        <ContextMenuSub>
          <ContextMenuSubTrigger inset>Save to World</ContextMenuSubTrigger>
          <ContextMenuSubContent>
            <ContextMenuItem>As character</ContextMenuItem>
          </ContextMenuSubContent>
        </ContextMenuSub>
        <ContextMenuItem inset>
          Copy
          <ContextMenuShortcut keys={['⌘', 'C']} />
        </ContextMenuItem>
        <ContextMenuButtonItem>Rename</ContextMenuButtonItem>
        <ContextMenuButtonItem variant="danger">Delete</ContextMenuButtonItem>
      </ContextMenuContent>
    </ContextMenu>
  )
}
