module.exports = require('../entry-settings.cjs')(__dirname)
