/** What the main window is before a page fills it. */
export const WINDOW_LOOK = { width: 1440, height: 900, title: 'TovanStudio', backgroundColor: '#0f1014' }
