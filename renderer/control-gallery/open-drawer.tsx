/*
 * Draws a character drawer that stands open along the right edge of its sheet. The wrapper mounts
 * first and becomes the portal container, then the drawer is drawn into it. Apart from the switch,
 * the fields keep their own values, and the buttons have no handlers.
 */
import { History, Plus } from 'lucide-react'
import { useState } from 'react'
import {
  Button,
  Field,
  Input,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
  Textarea,
  ToggleSwitch,
} from '../foundation/controls'
import { Drawer, DrawerBody, DrawerContent, DrawerFooter, DrawerHeader, DrawerTitle } from '../foundation/overlays'
import linyue from './linyue.svg'

/**
 * Needs a positioned ancestor with a height, because the wrapper is absolute and stretches from
 * its top to its bottom. `Sheet` provides the position, and the sheet that uses this drawer sets
 * the height.
 */
export function OpenDrawer() {
  // The state setter doubles as the ref: React calls it with the element after mounting and with
  // null on unmounting. It is the same function on each render, so the ref is not detached and
  // attached again.
  const [container, setContainer] = useState<HTMLElement | null>(null)
  // The switch is controlled, so without this state it would not move when clicked.
  const [keepFace, setKeepFace] = useState(true)
  // Waiting for `container` keeps the drawer from being drawn before it has its place in the page.
  // `open` is fixed, so nothing in here closes it, and it is not modal, so the rest of the page
  // stays usable. Preventing the auto focus stops it from taking the focus as the page loads.
  return (
    <div ref={setContainer} className="absolute inset-y-0 right-0 w-[440px]">
      {container && (
        <Drawer open modal={false}>
          <DrawerContent
            closeLabel="Close"
            portalContainer={container}
            onOpenAutoFocus={(event) => event.preventDefault()}
            className="absolute h-full"
          >
            <DrawerHeader>
              <DrawerTitle>林月</DrawerTitle>
              <Button variant="ghostSecondary" iconLeft={<History />} className="ml-auto">
                Versions
              </Button>
            </DrawerHeader>
            <DrawerBody>
              <img src={linyue} alt="林月" className="h-[225px] w-full rounded-lg object-cover" />
              <div className="mt-2.5 mb-5 flex gap-2">
                <img src={linyue} alt="" className="size-13 rounded-md object-cover outline-2 outline-offset-2 outline-brand" />
                <img src={linyue} alt="" className="size-13 rounded-md object-cover" />
                <Button variant="outline" size="icon" aria-label="Add a picture" className="reference-upload-button size-13">
                  <Plus size={18} />
                </Button>
              </div>
              <Field label="Name">
                <Input defaultValue="林月 Lin Yue" />
              </Field>
              <div className="my-3.5 grid grid-cols-2 gap-3">
                <Field label="Age">
                  <Input defaultValue="Twenties" />
                </Field>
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
              </div>
              <Field label="Appearance">
                <Textarea
                  className="h-[104px]"
                  defaultValue="Black hair pinned with a brass comb, red coat over a pale collar. She looks at people a moment longer than they expect."
                />
              </Field>
              <div className="mt-[18px] flex items-center gap-2.5">
                <ToggleSwitch label="Keep this face in every shot" checked={keepFace} onCheckedChange={setKeepFace} />
                <div>
                  Keep this face in every shot
                  <p className="text-2xs text-fg-muted">Used as reference 1 in 18 shots</p>
                </div>
              </div>
            </DrawerBody>
            <DrawerFooter>
              <Button variant="ghostSecondary">Discard</Button>
              <Button>Save character</Button>
            </DrawerFooter>
          </DrawerContent>
        </Drawer>
      )}
    </div>
  )
}
