const path = require('node:path')

// the app's own settings, for a second entry into the same modules
const config = require('../metro.config.cjs')
module.exports = (folder) => ({
  ...config,
  projectRoot: folder,
  watchFolders: [path.join(__dirname, '..')],
  server: { ...config.server, unstable_serverRoot: folder },
})
