/*
 * Lays out text areas filled, empty, faulty and disabled, then in their `simple` form. They are
 * uncontrolled, with a `defaultValue` at most, so typing needs no state here.
 */
import { Textarea } from '../../ui/textarea'
import type { GalleryPage } from './gallery-page'

export const page: GalleryPage = {
  title: 'Text areas',
  sections: [
    { title: 'States', render: States },
    { title: 'Simple', render: Simple },
  ],
}

/**
 * The line break gives a field at least two lines to show. Three samples share this text, so they
 * can be compared with equal content.
 */
const prompt = 'Uploads fail for good when the storage service hiccups.\nRetry once, after a short wait, and log it.'

function States() {
  return (
    <div className="grid max-w-2xl gap-3 sm:grid-cols-2">
      <Textarea aria-label="Prompt" defaultValue={prompt} />
      <Textarea aria-label="Style" placeholder="How answers should read" />
      <Textarea aria-label="Configuration" hasError defaultValue={'{ "model": '} className="font-mono text-code" />
      <Textarea aria-label="Fixed" disabled defaultValue={prompt} />
    </div>
  )
}

/**
 * Here the caller brings the frame: border, corners and height limit go to `outerClassName`, the
 * padding to `className`.
 */
function Simple() {
  return (
    <div className="grid max-w-2xl gap-3 sm:grid-cols-2">
      <Textarea simple aria-label="Grows" defaultValue={prompt} outerClassName="max-h-28 rounded-md border border-border" className="p-2" />
      <Textarea
        simple
        disabled
        aria-label="Simple and fixed"
        defaultValue="Not now"
        outerClassName="rounded-md border border-border"
        className="p-2"
      />
    </div>
  )
}
