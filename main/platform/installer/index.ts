export { SystemInstaller, type UpdateInstaller } from './system-installer'
