/*
 * Shows floating surfaces that are open from the start, side by side on one sheet. Menus, tooltips
 * and the popover are tied to invisible points, while the dialogs, toasts and drawer are drawn
 * into containers of their own. Because none of these take up room in the normal flow, the sheet
 * has a fixed height and its groups have fixed positions. Keeping the focus where it is matters
 * here, since several surfaces open at once on load.
 */
import { Box, Copy, Folder, Globe, Image, Lock, Pencil, Trash2, TriangleAlert, Users } from 'lucide-react'
import type { ReactNode } from 'react'
import { Badge, Button, Checkbox, Field, Input, Segment, Segments, ShortcutKeys, ViewfinderCorners } from '../foundation/controls'
import {
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
  Popover,
  PopoverAnchor,
  PopoverContent,
  Tooltip,
  TooltipContent,
  TooltipTrigger,
} from '../foundation/overlays'
import harbour from './harbour.svg'
import { OpenDialog } from './open-dialog'
import { OpenDrawer } from './open-drawer'
import { OpenToasts } from './open-toasts'
import { Group, Sheet } from './sheet'

// The surfaces of this sheet stay open and stay where they are drawn.
const inPlace = { side: 'bottom', align: 'start', sideOffset: 0, avoidCollisions: false } as const
/**
 * Spread into the menu and the popover, which would otherwise pull the focus to themselves as they
 * open. The tooltips do without it.
 */
const leaveFocus = { onOpenAutoFocus: (event: Event) => event.preventDefault() }

/**
 * The positions are set by hand, so a surface that grows does not push its neighbours away: the
 * tooltips start at 302 px and the popover at 458 px, which leaves 156 px for the heading and the
 * tooltips. The middle column runs from 500 to 920 px, and the drawer starts at 1440 − 440 = 1000
 * px. The file name field carries `is-focus`, which draws it as focused while the real focus stays
 * elsewhere.
 */
export function SurfacesSheet() {
  return (
    <Sheet label="Floating surfaces" className="h-[900px]">
      <Group title="Menu with sub-menu" className="absolute top-7 left-9">
        <OpenMenu />
      </Group>
      <Group title="Tooltips" className="absolute top-[302px] left-9">
        <OpenTooltips />
      </Group>
      <Group title="Popover" className="absolute top-[458px] left-9">
        <OpenPopover />
      </Group>
      <Group title="Notices on a card" className="absolute top-[722px] left-9">
        <Notices />
      </Group>
      <Group title="Dialog" className="absolute top-7 left-[500px] w-[420px]">
        <OpenDialog>
          <DialogHeader>
            <DialogTitle>Export project</DialogTitle>
            <DialogDescription>Everything on the canvas goes into one file that another workspace can open.</DialogDescription>
          </DialogHeader>
          <Field label="File name">
            <Input defaultValue="Rainy Night 雨夜" className="is-focus" />
          </Field>
          <label className="flex items-center gap-2">
            <Checkbox defaultChecked />
            Include earlier versions of pictures
          </label>
          <DialogFooter>
            <Button variant="secondary">Cancel</Button>
            <Button>Export project</Button>
          </DialogFooter>
        </OpenDialog>
      </Group>
      <Group title="Confirmation" className="absolute top-[352px] left-[500px] w-[420px]">
        <OpenDialog showCloseButton={false}>
          <DialogHeader>
            <DialogTitle>Delete “竹林来信”?</DialogTitle>
            <DialogDescription>
              The project moves to the recycle bin with its 42 pictures and 9 videos. You can restore it for 30 days.
            </DialogDescription>
          </DialogHeader>
          <DialogFooter>
            <Button variant="secondary">Keep project</Button>
            <Button variant="danger">Delete project</Button>
          </DialogFooter>
        </OpenDialog>
      </Group>
      <Group title="Toasts" className="absolute top-[572px] left-[500px] w-[420px]">
        <OpenToasts />
      </Group>
      <OpenDrawer />
    </Sheet>
  )
}

/**
 * The menu and its sub-menu are both fixed open, and `modal={false}` keeps the rest of the page
 * usable beside them. `data-highlighted` is set by hand on one entry to show the look it would
 * have under the pointer. The sub-menu takes only `avoidCollisions` from the placement rules,
 * because it belongs beside its entry and not below a point.
 */
function OpenMenu() {
  return (
    <DropdownMenu open modal={false}>
      <DropdownMenuTrigger asChild>
        <Anchor />
      </DropdownMenuTrigger>
      <DropdownMenuContent {...inPlace} {...leaveFocus} className="w-[232px]">
        <DropdownMenuItem>
          <Copy />
          Copy
          <ShortcutKeys keys={['⌘', 'C']} className="ml-auto" />
        </DropdownMenuItem>
        <DropdownMenuItem>
          <Pencil />
          Rename
        </DropdownMenuItem>
        <DropdownMenuSub open>
          <DropdownMenuSubTrigger>
            <Globe />
            Save to World
          </DropdownMenuSubTrigger>
          <DropdownMenuSubContent avoidCollisions={false} className="w-[190px]">
            <DropdownMenuItem>
              <Users />
              As character
            </DropdownMenuItem>
            <DropdownMenuItem data-highlighted>
              <Image />
              As scene
            </DropdownMenuItem>
            <DropdownMenuItem>
              <Box />
              As prop
            </DropdownMenuItem>
          </DropdownMenuSubContent>
        </DropdownMenuSub>
        <DropdownMenuItem>
          <Folder />
          Show in folder
        </DropdownMenuItem>
        <DropdownMenuItem disabled>
          <Lock />
          Move to team
        </DropdownMenuItem>
        <DropdownMenuSeparator />
        <DropdownMenuItem destructive>
          <Trash2 />
          Delete
          <ShortcutKeys keys={['Delete']} className="ml-auto" />
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

/**
 * The three tooltips start from the same point and are told apart by their offsets. The 109 px
 * leaves room for the first one, so a longer text there needs a larger offset; the 40 px puts the
 * long text on a line below both.
 */
function OpenTooltips() {
  return (
    <>
      <OpenTooltip>Smart arrange</OpenTooltip>
      <OpenTooltip left={109}>
        Undo <ShortcutKeys keys={['⌘', 'Z']} />
      </OpenTooltip>
      <OpenTooltip top={40}>The reference picture is larger than this model accepts. It will be scaled to 2048 px.</OpenTooltip>
    </>
  )
}

/**
 * Gives each tooltip a point of its own, moved by `left` and `top`. Without offsets, the tooltip
 * hangs directly from the start of its group.
 */
function OpenTooltip({ left = 0, top = 0, children }: { left?: number; top?: number; children: ReactNode }) {
  return (
    <Tooltip open>
      <TooltipTrigger asChild>
        <Anchor left={left} top={top} />
      </TooltipTrigger>
      <TooltipContent {...inPlace}>{children}</TooltipContent>
    </Tooltip>
  )
}

/**
 * Width and height in pixels of the small outline drawn for each ratio. They are rounded to whole
 * pixels: 28 / 16 is 1.75 where 16:9 is about 1.78. The entries are drawn in the order written
 * here.
 */
const SHAPES = { '21:9': [30, 13], '16:9': [28, 16], '1:1': [18, 18], '3:4': [15, 20], '9:16': [12, 21] }

/**
 * The resolution segments can be switched, but the shapes are plain spans with 16:9 marked for
 * good. `|| undefined` removes `data-current` from the other shapes; a plain false would be
 * written out as an attribute, and the style, which looks only for its presence, would then mark
 * them all.
 */
function OpenPopover() {
  return (
    <Popover open>
      <PopoverAnchor asChild>
        <Anchor />
      </PopoverAnchor>
      <PopoverContent {...inPlace} {...leaveFocus} aria-label="Picture settings" className="grid w-[264px] gap-3">
        <b className="font-semibold">Picture settings</b>
        <div>
          <span className="field-label">Resolution</span>
          <Segments aria-label="Resolution" defaultValue="2K">
            {['1K', '2K', '4K'].map((size) => (
              <Segment key={size} value={size}>
                {size}
              </Segment>
            ))}
          </Segments>
        </div>
        <div>
          <span className="field-label">Shape</span>
          <div className="flex gap-1.5">
            {Object.entries(SHAPES).map(([name, [width, height]]) => (
              <span
                key={name}
                data-current={name === '16:9' || undefined}
                className="grid h-12 w-[42px] content-between justify-items-center rounded-md pt-[7px] pb-[5px] text-3xs text-fg-secondary data-current:bg-card4 data-current:text-accent"
              >
                <span className="grid h-5 place-items-center">
                  <span className="rounded-2xs border-[1.5px] border-current" style={{ width, height }} />
                </span>
                {name}
              </span>
            ))}
          </div>
        </div>
      </PopoverContent>
    </Popover>
  )
}

/**
 * Two cards in the size of a thumbnail: one keeps its old picture and lays an error badge over it,
 * the other has no picture and says so in its middle.
 */
function Notices() {
  return (
    <div className="flex gap-2.5">
      <div className="relative h-[99px] w-44 overflow-hidden rounded-lg">
        <img src={harbour} alt="" className="size-full object-cover" />
        <Badge tone="error" className="absolute inset-x-2 bottom-2 h-6 bg-notice">
          <TriangleAlert />
          Showing the last result
        </Badge>
      </div>
      <div className="relative grid h-[99px] w-44 place-items-center rounded-lg bg-card">
        <ViewfinderCorners className="inset-2.5" />
        <span className="grid justify-items-center gap-1.5 text-2xs text-fg-muted">
          <Image size={22} />
          No picture yet
        </span>
      </div>
    </div>
  )
}

/**
 * Offsets in pixels from the place where the point would stand by itself; both may be left out.
 */
interface AnchorProps {
  left?: number
  top?: number
}

/** A point that surfaces are placed against. */
function Anchor({ left = 0, top = 0, ...props }: AnchorProps) {
  // The triggers use `asChild`, so what they need on their element arrives in `props` and has to
  // be passed on to the span. The spread comes first, so the class and style here win over any
  // passed in. Margins are used because an absolute element without `left` or `top` stays where
  // the flow would put it, and a margin moves it from there: `left` 109 shifts it 109 px to the
  // right.
  return <span {...props} aria-hidden className="absolute size-0" style={{ marginLeft: left, marginTop: top }} />
}
