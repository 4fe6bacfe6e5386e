import { revealHiddenCharacters } from '../../lib/hidden-characters'

/** Parted between two plain signs, which stand for themselves. Hebrew and Arabic parts would change places. */
const longName = /^(?!.*[\p{Script=Hebrew}\p{Script=Arabic}])(.{12,}?[!-~])([!-~].{0,11})$/u

/** Where there is too little room, a file's name is cut in its middle: those of one folder often differ at their ends. */
export function FileName({ name, className = '' }: { name: string; className?: string }) {
  const shown = revealHiddenCharacters(name)
  const [, start, end] = longName.exec(shown) ?? []
  if (!end) return <bdi className={`truncate ${className}`}>{shown}</bdi>
  return (
    // Screen readers would take the parts for two words.
    <bdi role="img" aria-label={shown} className={`flex overflow-hidden whitespace-nowrap ${className}`}>
      <span className="truncate">{start}</span>
      <span className="shrink-0">{end}</span>
    </bdi>
  )
}
