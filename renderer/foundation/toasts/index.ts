export { appToast, type ToastId, type ToastOptions } from './app-toast'
export { Toaster } from './toaster'
