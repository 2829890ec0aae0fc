import { createRef } from 'react'
import type { WorldStyleBindingHandle } from '../../asset-controls'
import { perEditor } from '../features/per-editor'

/** Opens the style dialogs of the project's world. Empty while no world is shown. */
export const worldStyleControlRef = perEditor(() => createRef<WorldStyleBindingHandle>())
