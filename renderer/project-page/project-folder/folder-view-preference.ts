import { type LibraryViewMode, readChoice, storeChoice } from '../../library/collections/library-view-mode'

const KEY = 'tovan:project-folder-view'

export const readFolderView = (): LibraryViewMode => (readChoice(KEY) === 'list' ? 'list' : 'cards')
export const storeFolderView = (view: LibraryViewMode): void => storeChoice(KEY, view)
