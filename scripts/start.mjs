/*
 * Installs and builds what is lacking, then runs the built server in this same process.
 */
import './end-with-starter.mjs'
import './prepare.mjs'

await import('../dist/server/main.js')
