/*
 * Composes the first gallery sheet from small sections, each under a titled group. The left column
 * holds buttons, choices and colours, the right one fields, an open select, badges, loading blocks
 * and node inks. The sections defined here take no props and hold no state; the ones that react to
 * input are imported. Colours and node types come from lists, so a new one is an entry rather than
 * more markup.
 */
import {
  AudioLines,
  Box,
  Check,
  Clapperboard,
  Download,
  Drama,
  FileText,
  Film,
  Image,
  Maximize,
  Play,
  Plus,
  ScrollText,
  Sparkles,
} from 'lucide-react'
import { Badge, Button, CountBadge, Credits, Skeleton, StatusDot } from '../foundation/controls'
import { ButtonStates } from './button-states'
import { Choices } from './choices'
import { Fields, OpenSelect } from './fields'
import harbour from './harbour.svg'
import { Group, Sheet } from './sheet'

/**
 * Height and left column are fixed in pixels, since this sheet keeps the size of a picture. A
 * taller section does not make the sheet grow, so check that everything still fits within the 900
 * pixels.
 */
export function ControlsSheet() {
  return (
    <Sheet label="Controls" className="grid h-[900px] grid-cols-[760px_1fr] content-start gap-x-14">
      <div>
        <Group title="Buttons">
          <ButtonStates />
        </Group>
        <div className="mt-[34px] grid grid-cols-[1.1fr_1fr] gap-9">
          <Group title="Sizes">
            <Sizes />
          </Group>
          <Group title="Over pictures">
            <OverPictures />
          </Group>
        </div>
        <Choices />
        <div className="mt-[34px] grid grid-cols-[1.3fr_1fr] gap-9">
          <Group title="Surfaces">
            <Surfaces />
          </Group>
          <Group title="Product colours">
            <ProductColours />
          </Group>
        </div>
      </div>
      <div>
        <Group title="Fields">
          <Fields />
        </Group>
        <div className="mt-6 grid grid-cols-2 items-start gap-[18px]">
          <Group title="Select, open">
            <OpenSelect />
          </Group>
          <div>
            <Group title="Badges and status">
              <Badges />
            </Group>
            <Group title="Loading" className="mt-[22px]">
              <Loading />
            </Group>
          </div>
        </div>
        <Group title="Node type inks" className="mt-[34px]">
          <NodeInks />
        </Group>
      </div>
    </Sheet>
  )
}

/**
 * Medium passes no size and so shows the default. The buttons with only an icon need their
 * `aria-label`: without it they have no name, and the accessibility test of the page fails.
 */
function Sizes() {
  return (
    <>
      <div className="flex items-center gap-2.5">
        <Button variant="secondary" size="sm">
          Small
        </Button>
        <Button variant="secondary">Medium</Button>
        <Button variant="secondary" size="lg">
          Large
        </Button>
        <Button variant="secondary" size="xl">
          Extra
        </Button>
      </div>
      <div className="mt-3 flex items-center gap-2.5">
        <Button variant="secondary" size="iconSm" aria-label="Add">
          <Plus />
        </Button>
        <Button variant="secondary" size="icon" aria-label="Add">
          <Plus />
        </Button>
        <Button variant="secondary" size="iconLg" aria-label="Add">
          <Plus />
        </Button>
        <Button size="iconLg" round aria-label="Add">
          <Plus />
        </Button>
        <Button round iconLeft={<Sparkles />}>
          Pill
        </Button>
      </div>
    </>
  )
}

/**
 * The empty `alt` marks the picture as decoration, so screen readers pass over it. `mr-auto` on
 * the Hover button takes up the free space and pushes the two icon buttons to the far end.
 */
function OverPictures() {
  return (
    <div className="relative h-[104px] overflow-hidden rounded-lg">
      <img src={harbour} alt="" className="size-full object-cover" />
      <div className="absolute inset-x-2.5 bottom-2.5 flex gap-2">
        <Button variant="overlay" size="sm" iconLeft={<Play size={14} fill="currentColor" />}>
          Preview
        </Button>
        <Button variant="overlay" size="sm" className="is-hover mr-auto">
          Hover
        </Button>
        <Button variant="overlay" size="iconSm" aria-label="Download">
          <Download />
        </Button>
        <Button variant="overlay" size="iconSm" aria-label="Full screen">
          <Maximize />
        </Button>
      </div>
    </div>
  )
}

/**
 * The keys are the captions on the sheet, and the values are whole class names. Tailwind finds
 * classes by reading the source text, so one put together from a key would get no styles. The two
 * also differ: `page` is `bg-background`.
 */
const SURFACES = {
  well: 'bg-well',
  canvas: 'bg-canvas',
  page: 'bg-background',
  card: 'bg-card',
  card2: 'bg-card2',
  card3: 'bg-card3',
  card4: 'bg-card4',
}

/**
 * The strips touch and share the width evenly, which lets neighbouring tones be compared directly.
 * They follow the order of the entries in `SURFACES`.
 */
function Surfaces() {
  return (
    <div className="flex overflow-hidden rounded-lg outline-1 outline-border-strong">
      {Object.entries(SURFACES).map(([name, fill]) => (
        <span key={name} className={`h-16 flex-1 pt-[42px] pl-[9px] text-3xs text-fg-secondary ${fill}`}>
          {name}
        </span>
      ))}
    </div>
  )
}

/**
 * Each name is both the caption and the end of a CSS variable, so `green` reads
 * `--product-palette-green`. An inline style can be built at run time like this, where a Tailwind
 * class could not. A name without a variable leaves its swatch transparent.
 */
function ProductColours() {
  return (
    <div className="flex gap-2">
      {['green', 'yellow', 'red', 'blue', 'purple'].map((name) => (
        <span key={name} className="grid flex-1 gap-1.5 text-3xs text-fg-secondary">
          <span className="h-11 rounded-md" style={{ background: `var(--product-palette-${name})` }} />
          {name}
        </span>
      ))}
    </div>
  )
}

/**
 * The first badge has no tone and shows the default. Each status dot stands beside its word, so
 * the state can be read without telling the colours apart.
 */
function Badges() {
  return (
    <>
      <div className="flex flex-wrap items-center gap-[7px]">
        <Badge>Personal</Badge>
        <Badge tone="brand">
          <Check />
          Ready
        </Badge>
        <Badge tone="warn">Out of date</Badge>
        <Badge tone="error">Failed</Badge>
        <CountBadge>24</CountBadge>
        <Credits>12</Credits>
      </div>
      <div className="my-3.5 flex gap-3.5 text-xs">
        <span className="flex items-center gap-1.5">
          <StatusDot status="online" />
          Online
        </span>
        <span className="flex items-center gap-1.5">
          <StatusDot status="degraded" />
          Degraded
        </span>
        <span className="flex items-center gap-1.5">
          <StatusDot status="offline" />
          Offline
        </span>
      </div>
    </>
  )
}

/**
 * The blocks get their sizes from the classes alone. The upper set imitates a picture with two
 * lines of text beside it, the lower one a paragraph whose last line is shorter.
 */
function Loading() {
  return (
    <>
      <div className="flex gap-3">
        <Skeleton className="h-[59px] w-[104px] rounded-md" />
        <div className="flex-1">
          <Skeleton className="mt-1.5 mb-2.5 h-2.5 w-9/10" />
          <Skeleton className="h-2.5 w-3/5" />
        </div>
      </div>
      <div className="mt-4 grid gap-2">
        <Skeleton className="h-2.5" />
        <Skeleton className="h-2.5 w-[78%]" />
      </div>
    </>
  )
}

/**
 * `Icon` has a capital because JSX would take a lower-case name for an HTML tag. `Image` is the
 * lucide icon here and hides the browser's constructor of that name in this module.
 */
const NODES = [
  { name: 'Text', Icon: FileText, ink: 'text-node-text' },
  { name: 'Script', Icon: ScrollText, ink: 'text-node-script' },
  { name: 'Image', Icon: Image, ink: 'text-node-image' },
  { name: 'Video', Icon: Clapperboard, ink: 'text-node-video' },
  { name: 'World', Icon: Box, ink: 'text-node-world' },
  { name: 'Audio', Icon: AudioLines, ink: 'text-node-audio' },
  { name: 'Film', Icon: Film, ink: 'text-node-composition' },
  { name: 'Stage', Icon: Drama, ink: 'text-node-stage' },
]

/**
 * Lucide icons draw with the current text colour, so a text class on the icon tints it. The name
 * below keeps the colour of the row.
 */
function NodeInks() {
  return (
    <div className="flex gap-[15px] text-xs text-fg-secondary">
      {NODES.map(({ name, Icon, ink }) => (
        <span key={name} className="grid w-[42px] justify-items-center gap-1.5">
          <Icon size={20} className={ink} />
          {name}
        </span>
      ))}
    </div>
  )
}
