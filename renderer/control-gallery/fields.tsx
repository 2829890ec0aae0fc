/*
 * Shows the text fields in their states and a select both closed and open. Most fields start from
 * a default value and look after themselves; only the one with a counter is driven by state. The
 * open select is a working one with a hand-drawn copy of its list underneath.
 */
import { Check } from 'lucide-react'
import { useState } from 'react'
import {
  Field,
  Input,
  Select,
  SelectContent,
  SelectGroup,
  SelectItem,
  SelectLabel,
  SelectSeparator,
  SelectTrigger,
  SelectValue,
  Textarea,
} from '../foundation/controls'

export function Fields() {
  // Controlled, so the counter follows the typing: the starting text has 20 of the 80 characters
  // allowed.
  const [mood, setMood] = useState('Dusk, paper lanterns')
  // The disabled input can have a fixed `value` without a change handler because nobody can type
  // in it. Hover and focus are put on by class, so they show at the same time without a pointer.
  return (
    <>
      <div className="grid grid-cols-2 gap-x-[18px] gap-y-4">
        <Field label="Project name">
          <Input placeholder="Name your film" />
        </Field>
        <Field label="Hover">
          <Input defaultValue="雨夜" className="is-hover" />
        </Field>
        <Field label="Focus">
          <Input defaultValue="Salt Street" className="is-focus" />
        </Field>
        <Field label="Error" error="Another project has this name">
          <Input defaultValue="Rainy Night" />
        </Field>
        <Field label="With counter">
          <Input value={mood} onChange={(event) => setMood(event.target.value)} maxLength={80} showCount />
        </Field>
        <Field label="Disabled">
          <Input value="Set by the World" disabled />
        </Field>
      </div>
      <Field label="Instruction" className="mt-4">
        <Textarea size="sm" defaultValue="Keep the lamp warm and everything else blue. Leave room above her head for the title." />
      </Field>
    </>
  )
}

/** Every select can be opened; the list below this one is drawn, because an open list takes the page for itself. */
export function OpenSelect() {
  // The drawn list repeats the entries of the real one by hand, so a change to one belongs in the
  // other. `aria-hidden` keeps screen readers from meeting the entries as loose text. The data
  // attributes are those Radix sets on a real list, which gives the rows their checked,
  // highlighted and disabled looks. The checked row has to match the `defaultValue`, here `ink`.
  return (
    <>
      <Select defaultValue="ink">
        <SelectTrigger aria-label="Style" className="is-focus">
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          <SelectGroup>
            <SelectLabel>This World</SelectLabel>
            <SelectItem value="ink">Ink and amber</SelectItem>
            <SelectItem value="woodblock">Woodblock 木版画</SelectItem>
            <SelectItem value="gouache">Night gouache</SelectItem>
          </SelectGroup>
          <SelectSeparator />
          <SelectItem value="grain" disabled>
            Film grain
          </SelectItem>
        </SelectContent>
      </Select>
      <div aria-hidden className="menu-surface select-content mt-1">
        <div className="menu-label">This World</div>
        <div className="menu-item menu-item-look select-item" data-state="checked">
          Ink and amber
          <Check size={16} className="menu-end" />
        </div>
        <div className="menu-item menu-item-look select-item" data-highlighted>
          Woodblock 木版画
        </div>
        <div className="menu-item menu-item-look select-item">Night gouache</div>
        <div className="menu-separator" />
        <div className="menu-item menu-item-look select-item" data-disabled aria-disabled>
          Film grain
        </div>
      </div>
    </>
  )
}
