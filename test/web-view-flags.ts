/** Runs the host's browser without a display, and with a port through which tests play the user. */
export const WEB_VIEW_FLAGS = [
  '--headless',
  '--remote-debugging-port=0',
  '--password-store=basic',
  '--use-mock-keychain',
  // root's Chromium starts in no other way
  ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
].join(' ')
