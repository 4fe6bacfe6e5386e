/*
 * Draws any JSON value as nested rows, with sections that open and close for arrays and objects.
 * `Value` calls itself for each item with a greater depth, and that depth decides which sections
 * start open. An object at the top has no section: its title, if it has one, becomes a heading
 * above its entries. Simple values end the recursion as a line of text or a link.
 */
import { type ReactNode, useState } from 'react'
import { isRecord } from '../../../lib/is-record'
import { firstText } from '../../../runtime/opencode/tool-calls/tool-call-readers'
import { Icon } from '../../../ui/icons/icon'
import { GradualRows } from '../../../kit/diffs/gradual-rows'
import { humanizeToolName } from '../tool-registry'
import { isWebAddress, WebLink } from './web-link'

const titleKeys = ['title', 'name', 'label']

/** A JSON value as an outline that reads like a form. As all code it begins at the left. */
export function JsonValueSummary({ value }: { value: unknown }) {
  return (
    <div dir="ltr">
      <Value value={value} />
    </div>
  )
}

/**
 * `label` is the key the value was found under. Items of an array and the outermost value have
 * none.
 */
function Value({ value, label, depth = 0 }: { value: unknown; label?: string; depth?: number }) {
  const name = label && humanizeLabel(label)
  if (Array.isArray(value)) {
    // An array of three under the name Files reads "Files (3)". Without a name the trimming leaves
    // "(3)".
    return (
      <Section title={`${name ?? ''} (${value.length})`.trim()} depth={depth}>
        <GradualRows rows={value} drawRow={(item, index) => <Value key={index} value={item} depth={depth + 1} />} />
      </Section>
    )
  }
  if (isRecord(value)) {
    const summary = firstText(value, ...titleKeys)
    const isTop = depth === 0 && !name
    // At the top, an entry already shown as the heading is left out. The text is compared as well
    // as the key: if the heading is "A", a `name` of "A" goes, but a `name` of "B" stays.
    const entries = (
      <GradualRows
        rows={Object.entries(value).filter(([key, item]) => !(isTop && titleKeys.includes(key) && item === summary))}
        drawRow={([key, item]) => <Value key={key} value={item} label={key} depth={depth + 1} />}
      />
    )
    if (isTop)
      return (
        <>
          {summary && (
            <p className="py-0.5 font-medium wrap-anywhere">
              <bdi>{summary}</bdi>
            </p>
          )}
          {entries}
        </>
      )
    // Tells closed sections apart: the name User with the summary Ann gives "User · Ann". Without
    // a title the path, the id or else some other text in the object serves, and with nothing at
    // all the section is called "{}".
    const title = [name, summary ?? firstText(value, 'path', 'id', ...Object.keys(value))].filter(Boolean).join(' · ')
    return (
      <Section title={title || '{}'} depth={depth}>
        {entries}
      </Section>
    )
  }
  // Neither an array nor an object gets this far. Null becomes the word "null", drawn muted to
  // differ from a text that says the same.
  const text = String(value)
  return (
    <div className="flex gap-3 py-0.5">
      {name && (
        <bdi title={label} className="max-w-[60%] min-w-28 shrink-0 truncate text-muted-foreground">
          {name}
        </bdi>
      )}
      {isWebAddress(text) ? (
        <WebLink href={text} title={text} dir="ltr" className="truncate text-info hover:underline">
          {text}
        </WebLink>
      ) : (
        <bdi className={`min-w-0 whitespace-pre-wrap wrap-anywhere ${value === null ? 'text-muted-foreground' : ''}`}>{text}</bdi>
      )}
    </div>
  )
}

/** Keys that are data themselves, such as paths, stay as they are. */
function humanizeLabel(key: string): string {
  // A key has to begin with a letter and hold just letters, digits and underscores to be reworded,
  // so `src/a.ts` is returned untouched.
  if (!/^[a-z]\w*$/i.test(key)) return key
  // Splits camel case and lowers the capital of ordinary words, but leaves abbreviations:
  // `startTime` becomes "start time" and `sessionID` becomes "session ID" before
  // `humanizeToolName` gets them.
  return humanizeToolName(key.replace(/(?<=[a-z\d])(?=[A-Z])/g, ' ').replace(/ [A-Z](?=[a-z])/g, (start) => start.toLowerCase()))
}

function Section({ title, depth, children }: { title: string; depth: number; children: ReactNode }) {
  // Depth sets just the initial state: 0 and 1 start open, deeper sections closed. Children of a
  // closed section are not rendered, so a deeply nested value costs little until it is opened, and
  // sections inside forget their state when the outer one closes.
  const [isOpen, setOpen] = useState(depth < 2)
  return (
    <div>
      <button
        type="button"
        aria-expanded={isOpen}
        className="-ms-1 flex max-w-full items-center gap-0.5 rounded-md py-0.5 pe-2 font-medium hover:bg-hover active:bg-active"
        onClick={() => setOpen(!isOpen)}
      >
        <Icon name={isOpen ? 'arrow-down-s' : 'arrow-right-s'} className="text-muted-foreground" />
        <bdi className="truncate">{title}</bdi>
      </button>
      {isOpen && <div className="ms-1 mb-1 border-s ps-3">{children}</div>}
    </div>
  )
}
