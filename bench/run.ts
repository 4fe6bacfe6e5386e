import { type Measurement, printFigure } from './figure'
import { stopAll } from './processes'

// `npm run bench` prints all figures, `npm run bench ground` those of one file. It never fails a build; it tells.
const files: Record<string, () => Promise<{ figures: Measurement }>> = {
  ground: () => import('./ground'),
  interface: () => import('./interface'),
  'live-data': () => import('./live-data'),
  application: () => import('./application'),
  phone: () => import('./phone'),
  markdown: () => import('./markdown'),
  sidebar: () => import('./sidebar'),
  diagnostics: () => import('./diagnostics'),
  attempts: () => import('./attempts'),
  'pull-requests': () => import('./pull-requests'),
  settings: () => import('./settings'),
  composer: () => import('./composer'),
  editor: () => import('./editor'),
  transcript: () => import('./transcript'),
  git: () => import('./git'),
  repository: () => import('./repository'),
  terminal: () => import('./terminal'),
  review: () => import('./review'),
  everything: () => import('./everything'),
  year: () => import('./year'),
  day: () => import('./day'),
}

const wanted = process.argv.slice(2)
try {
  for (const [name, load] of Object.entries(files)) {
    // A day takes twenty minutes: it runs only when it is named.
    if (wanted.length > 0 ? !wanted.includes(name) : name === 'day') continue
    const { figures } = await load()
    for (const figure of await figures()) printFigure(figure)
  }
} finally {
  await stopAll()
}
