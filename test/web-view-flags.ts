/** Makes the host's browser run without a display, and with a port through which tests can control it. */
export const WEB_VIEW_FLAGS = [
  '--headless',
  '--remote-debugging-port=0',
  '--password-store=basic',
  '--use-mock-keychain',
  // Chromium requires this when it runs as root
  ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
].join(' ')
