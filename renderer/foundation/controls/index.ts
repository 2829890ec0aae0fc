export { Badge, type BadgeProps, CountBadge, Credits, StatusDot } from './badge'
export { Button, type ButtonProps, buttonVariants } from './button'
export { Checkbox } from './checkbox'
export { classNames } from './class-names'
export { ComposedInput, type ComposedInputProps } from './composed-input'
export { createUniqueNumberedName } from './create-unique-numbered-name'
export { Field, type FieldProps } from './field'
export { FrameProgress, type FrameProgressProps } from './frame-progress'
export { Input, type InputProps, inputVariants } from './input'
export { LabeledToolbarButton, type LabeledToolbarButtonProps } from './labeled-toolbar-button'
export { LiveNumberInput } from './live-number-input'
export { NumberInput, type NumberInputProps, readNumber } from './number-input'
export { Radio, RadioGroup } from './radio-group'
export { ReferenceUploadButton, type ReferenceUploadButtonProps } from './reference-upload-button'
export { Segment, Segments } from './segments'
export {
  Select,
  SelectContent,
  SelectGroup,
  SelectItem,
  SelectLabel,
  SelectScrollDownButton,
  SelectScrollUpButton,
  SelectSeparator,
  SelectTrigger,
  SelectValue,
  selectTriggerVariants,
} from './select'
export { hasCommandKey, ShortcutKeys } from './shortcut-keys'
export { Skeleton } from './skeleton'
export { Slider, type SliderProps } from './slider'
export { Spinner } from './spinner'
export { Table, TableBody, TableCell, TableHead, TableHeader, TableRow } from './table'
export { Tabs, TabsContent, TabsList, TabsTrigger } from './tabs'
export { Textarea, type TextareaProps, textareaVariants } from './textarea'
export { ToggleSwitch, type ToggleSwitchProps } from './toggle-switch'
export { ViewfinderCorners } from './viewfinder-corners'
