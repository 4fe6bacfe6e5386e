import './node-version.mjs'
import { buildWhenOld } from './build.mjs'
import { installMissing } from './install.mjs'

// For commands that need the built program: installs and builds what is missing or old.

await installMissing()
await buildWhenOld()
