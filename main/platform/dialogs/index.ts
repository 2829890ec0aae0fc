export {
  DialogError,
  type DialogOwner,
  type Dialogs,
  type DialogText,
  type FileFilter,
  type MessageDialog,
  type OpenDialog,
  type SaveDialog,
} from './dialogs'
export { NativeDialogs } from './native-dialogs'
export { ScriptedDialogs } from './scripted-dialogs'
