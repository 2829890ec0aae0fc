export { openExternal, openPath } from './open-in-system'
export { showItemInFolder } from './show-item-in-folder'
export { trashItem } from './trash-item'
