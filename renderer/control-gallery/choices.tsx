/*
 * Lays out three groups of controls side by side: switches and choices, segments and tabs, sliders
 * and progress. The controls can be used, not just looked at: the switches and the strength slider
 * run on state held here, while the checkboxes, radios, segments and tabs start from a default
 * value and keep their own state.
 */
import { LayoutGrid, List } from 'lucide-react'
import { useState } from 'react'
import {
  Checkbox,
  FrameProgress,
  Radio,
  RadioGroup,
  Segment,
  Segments,
  Slider,
  Tabs,
  TabsContent,
  TabsList,
  TabsTrigger,
  ToggleSwitch,
} from '../foundation/controls'
import { Group } from './sheet'

export function Choices() {
  // Named after where each switch starts, not what it holds later: `on` becomes false once its
  // switch is flipped.
  const [on, setOn] = useState(true)
  // The disabled switch does not read this. Its `checked` is a fixed false, so it stays put when
  // the Off switch is flipped.
  const [off, setOff] = useState(false)
  const [strength, setStrength] = useState(58)
  // The exporting bar's 0.64 and the 64% written under it are separate constants, so change them
  // together. The Preparing bar is given no value at all, to show progress of unknown length.
  return (
    <div className="mt-[34px] grid grid-cols-3 gap-x-6">
      <Group title="Switches and choices">
        <div className="flex h-8 items-center gap-3.5">
          <ToggleSwitch label="On" checked={on} onCheckedChange={setOn} />
          <ToggleSwitch label="Off" checked={off} onCheckedChange={setOff} />
          <ToggleSwitch label="Disabled" checked={false} disabled onCheckedChange={setOff} />
        </div>
        <div className="flex h-8 items-center gap-3.5">
          <Checkbox aria-label="Checked" defaultChecked />
          <Checkbox aria-label="Not checked" />
          <RadioGroup aria-label="Choice" defaultValue="first" className="flex gap-3.5">
            <Radio value="first" aria-label="First" />
            <Radio value="second" aria-label="Second" />
          </RadioGroup>
        </div>
      </Group>
      <Group title="Segments and tabs">
        <Segments aria-label="View" defaultValue="cards">
          <Segment value="cards">
            <LayoutGrid />
            Cards
          </Segment>
          <Segment value="list">
            <List />
            List
          </Segment>
        </Segments>
        <Tabs defaultValue="cast" className="mt-2.5">
          <TabsList aria-label="Assets">
            <TabsTrigger value="cast">Cast</TabsTrigger>
            <TabsTrigger value="scenes" className="is-hover">
              Scenes
            </TabsTrigger>
            <TabsTrigger value="props">Props</TabsTrigger>
          </TabsList>
          <TabsContent value="cast" />
        </Tabs>
      </Group>
      <Group title="Sliders and progress" className="[--slider-gap:var(--background)]">
        <Slider label="Strength" value={strength} onValueChange={setStrength} />
        <FrameProgress label="Exporting film" value={0.64} className="my-3" />
        <FrameProgress label="Preparing" />
        <div className="mt-2 flex justify-between text-xs tabular-nums">
          <span className="text-fg-secondary">Exporting film</span>
          <span>64%</span>
        </div>
      </Group>
    </div>
  )
}
