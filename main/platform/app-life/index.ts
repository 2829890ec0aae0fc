export { type AppInfo, readAppInfo } from './app-info'
export { AppLife, type AppLifeEvents } from './app-life'
export { appDataFolder, downloadsFolder, expandHomePath } from './system-folders'
export { makePrivateFolder } from './private-folder'
