import { useState } from 'react'
import { Button } from '../../ui/button'
import { Textarea } from '../../ui/textarea'
import type { GalleryPage } from './gallery-page'

export const page: GalleryPage = {
  title: 'Text areas',
  sections: [
    { title: 'States', render: States },
    { title: 'With a button, and a height its owner keeps', render: KeptHeight },
    { title: 'Simple', render: Simple },
  ],
}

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

function KeptHeight() {
  const [height, setHeight] = useState(180)
  const [isSent, setSent] = useState(false)
  return (
    <Textarea
      aria-label="Reply"
      outerClassName="max-w-md"
      placeholder="Reply"
      resizedHeight={height}
      onResizeHeightChange={setHeight}
      endSlot={
        <Button size="xs" onClick={() => setSent(true)}>
          {isSent ? 'Sent' : 'Send'}
        </Button>
      }
    />
  )
}

function Simple() {
  return (
    <div className="grid max-w-2xl gap-3 sm:grid-cols-2">
      <Textarea
        simple
        aria-label="Grows"
        defaultValue={prompt}
        outerClassName="max-h-28 rounded-md border border-border"
        className="p-2"
        useScrollShadow
        scrollShadowSize={24}
      />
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
