export { registerSystemIpc } from './system-requests'
