import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { z } from 'zod'
import { parseJson } from '../../lib/parse-json'
import { useI18n } from '../../i18n/i18n-provider'
import { pathBaseName } from '../../lib/paths'
import { useThemeSystem } from '../../theme/theme-system'
import { Button } from '../../ui/button'
import { Placeholder } from '../../ui/placeholder'

type DiagramPreviewProps = { path: string; text: string; readOnly: boolean; onChange: (text: string) => void }

const editorOrigin = 'https://embed.diagrams.net'
const emptyDiagram =
  '<mxfile><diagram name="1"><mxGraphModel><root><mxCell id="0"/><mxCell id="1" parent="0"/></root></mxGraphModel></diagram></mxfile>'
const pageMessageSchema = z.object({ event: z.string(), xml: z.string().optional() })

/** The editor for diagrams is a page on the web, which gets the whole diagram: the user decides on that first. */
export function DiagramPreview(props: DiagramPreviewProps) {
  const { t } = useI18n()
  const [allowedPath, setAllowedPath] = useState<string | null>(null)
  const isDark = useThemeSystem().currentTheme.metadata.variant === 'dark'
  // The page takes its colours only from its address.
  if (allowedPath === props.path) return <DiagramEditorFrame key={`${props.path}-${isDark}`} isDark={isDark} {...props} />
  const host = new URL(editorOrigin).host
  const open = (
    <Button variant="outline" size="sm" onClick={() => setAllowedPath(props.path)}>
      {t('filesView.diagram.open', { host })}
    </Button>
  )
  return (
    <Placeholder icon="node-tree" action={open}>
      {t('filesView.diagram.description')}
    </Placeholder>
  )
}

/** Speaks with the page in messages. */
function DiagramEditorFrame({ path, text, readOnly, isDark, onChange }: DiagramPreviewProps & { isDark: boolean }) {
  const frameRef = useRef<HTMLIFrameElement>(null)
  /** What the page has: it isn't told again what it said itself. */
  const shownText = useRef<string | null>(null)
  /** How often the page has begun: it does so anew where it is moved in the window, and has no text then. */
  const [beginnings, setBeginnings] = useState(0)

  const show = useEffectEvent((message: object) => {
    frameRef.current?.contentWindow?.postMessage(JSON.stringify(message), editorOrigin)
  })
  const receive = useEffectEvent(({ source, origin, data }: MessageEvent) => {
    if (source !== frameRef.current?.contentWindow || origin !== editorOrigin) return
    const message = readMessage(data)
    if (message?.event === 'init') {
      shownText.current = null
      setBeginnings((count) => count + 1)
    } else if (message?.event === 'load' && text.trim() === '') show({ action: 'template' })
    else if (message?.event === 'autosave' && message.xml !== undefined && !readOnly) {
      shownText.current = message.xml
      onChange(message.xml)
    }
  })
  useEffect(() => {
    // The button that opened it is gone, and the focus with it.
    if (document.activeElement === document.body) frameRef.current?.focus()
  }, [])
  useEffect(() => {
    const listener = (event: MessageEvent) => receive(event)
    window.addEventListener('message', listener)
    return () => window.removeEventListener('message', listener)
  }, [])
  useEffect(() => {
    if (beginnings === 0 || shownText.current === text) return
    shownText.current = text
    show({ action: 'load', autosave: 1, xml: text.trim() ? text : emptyDiagram })
  }, [beginnings, text])

  return (
    <iframe
      ref={frameRef}
      src={pageAddress({ readOnly, isDark })}
      title={pathBaseName(path)}
      referrerPolicy="no-referrer"
      className="min-h-100 w-full grow border-0"
    />
  )
}

function pageAddress({ readOnly, isDark }: { readOnly: boolean; isDark: boolean }): string {
  const viewing = readOnly ? '1' : '0'
  const query = new URLSearchParams({
    embed: '1',
    proto: 'json',
    spin: '1',
    noSaveBtn: '1',
    noExitBtn: '1',
    saveAndExit: '0',
    ui: readOnly ? 'simple' : isDark ? 'dark' : 'kennedy',
    libraries: readOnly ? '0' : '1',
    chrome: viewing,
    nav: viewing,
    layers: viewing,
  })
  return `${editorOrigin}/?${query}`
}

function readMessage(data: unknown): z.output<typeof pageMessageSchema> | null {
  return pageMessageSchema.safeParse(parseJson(String(data))).data ?? null
}
